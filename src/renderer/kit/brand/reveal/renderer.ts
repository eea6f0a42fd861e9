import { releaseContext } from '../../../lib/graphics-card';
import { BOX, TEX } from './distance-field';
import type { LogoData } from './logo';
import FRAG from './reveal.frag?raw';
import type { RevealFrame } from './timeline';

const VERT = `#version 300 es
in vec2 aPos;
void main() { gl_Position = vec4(aPos, 0.0, 1.0); }`;

export interface RevealRenderer {
  setLogo(logo: LogoData): void;
  /** Sizes are in device pixels. Draws nothing without a logo. */
  render(frame: RevealFrame, width: number, height: number, tilePx: number): void;
  dispose(): void;
}

function link(gl: WebGL2RenderingContext): WebGLProgram {
  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, VERT],
    [gl.FRAGMENT_SHADER, FRAG],
  ] as const) {
    const shader = gl.createShader(type)!;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader) || 'shader');
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) throw new Error(gl.getProgramInfoLog(program) || 'program');
  return program;
}

/** One triangle that covers the whole viewport. */
function bindTriangle(gl: WebGL2RenderingContext, program: WebGLProgram): void {
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 3, -1, -1, 3]), gl.STATIC_DRAW);
  const position = gl.getAttribLocation(program, 'aPos');
  gl.enableVertexAttribArray(position);
  gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0);
}

function bindTexture(gl: WebGL2RenderingContext, unit: number, minFilter: number): void {
  gl.activeTexture(gl.TEXTURE0 + unit);
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, minFilter);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, gl.LINEAR);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE);
  gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE);
}

/** Null without WebGL2; throws the log of a shader that fails. Releasing the context frees all that was made in it. */
export function createRenderer(canvas: HTMLCanvasElement, allowSoftware = false): RevealRenderer | null {
  const gl = canvas.getContext('webgl2', {
    antialias: false,
    premultipliedAlpha: false,
    failIfMajorPerformanceCaveat: !allowSoftware,
  });
  if (!gl) return null;
  let program: WebGLProgram;
  try {
    program = link(gl);
  } catch (error) {
    releaseContext(gl);
    throw error;
  }
  // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's, not a hook
  gl.useProgram(program);
  bindTriangle(gl, program);
  bindTexture(gl, 0, gl.LINEAR);
  bindTexture(gl, 1, gl.LINEAR_MIPMAP_LINEAR);
  gl.uniform1i(gl.getUniformLocation(program, 'uSdf'), 0);
  gl.uniform1i(gl.getUniformLocation(program, 'uCol'), 1);
  const locations = new Map<string, WebGLUniformLocation | null>();
  let hasLogo = false;

  return {
    setLogo({ sdf, canvas: colours }) {
      gl.activeTexture(gl.TEXTURE0);
      gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, false);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.R16F, TEX, TEX, 0, gl.RED, gl.FLOAT, sdf);
      gl.activeTexture(gl.TEXTURE1);
      gl.pixelStorei(gl.UNPACK_PREMULTIPLY_ALPHA_WEBGL, true);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA8, gl.RGBA, gl.UNSIGNED_BYTE, colours);
      gl.generateMipmap(gl.TEXTURE_2D);
      hasLogo = true;
    },
    render(frame, width, height, tilePx) {
      if (!hasLogo) return;
      gl.viewport(0, 0, width, height);
      const uniforms = { ...frame, uCenter: [width / 2, height / 2], uTile: tilePx, uTexSize: TEX, uBoxFrac: BOX };
      for (const [name, value] of Object.entries(uniforms)) {
        if (!locations.has(name)) locations.set(name, gl.getUniformLocation(program, name));
        // Null for one that the compiler has dropped, which WebGL passes over.
        const location = locations.get(name) ?? null;
        if (typeof value === 'number') gl.uniform1f(location, value);
        else if (value.length === 2) gl.uniform2fv(location, value);
        else gl.uniform3fv(location, value);
      }
      gl.drawArrays(gl.TRIANGLES, 0, 3);
    },
    dispose: () => releaseContext(gl),
  };
}
