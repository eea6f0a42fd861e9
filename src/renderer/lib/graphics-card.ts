/** A page keeps only so many contexts, and the browser takes the oldest away for a new one: a terminal's, say. */
export const releaseContext = (gl: WebGL2RenderingContext): void =>
  gl.getExtension('WEBGL_lose_context')?.loseContext();

let known: boolean | undefined;

/** Whether WebGL2 is there and not drawn in software, which our windows allow. */
export function hasGraphicsCard(): boolean {
  if (known !== undefined) return known;
  const gl =
    'WebGL2RenderingContext' in window &&
    document.createElement('canvas').getContext('webgl2', { failIfMajorPerformanceCaveat: true });
  if (gl) releaseContext(gl);
  known = Boolean(gl);
  return known;
}
