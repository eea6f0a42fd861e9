/*
 * Turns a logo into what the reveal draws with: the logo on a square canvas, and its distance
 * field. The picture is loaded and painted once to find what it covers, then painted again so that
 * this part is centred and its longer side fills `BOX` of the texture. A worker computes the
 * distances from the second painting. Results are cached as promises by the logo string, so
 * callers share one canvas and one field, and a change to either would reach them all.
 */
import { clamp } from '../../../lib/curves';
import { BOX, TEX } from './distance-field';

export interface LogoData {
  /** The logo in its own colours, centred. */
  canvas: HTMLCanvasElement;
  sdf: Float32Array;
}

const failure = (reason: string) => new Error(`GlassIconReveal: ${reason}`);

/** Sized to fill the texture, so that it is rasterised sharply. */
function svgToUrl(text: string): string {
  const svg = new DOMParser().parseFromString(text.trim(), 'image/svg+xml');
  const root = svg.documentElement;
  if (root.nodeName.toLowerCase() !== 'svg' || svg.querySelector('parsererror')) throw failure('invalid SVG');
  const viewBox = (root.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const given = ['width', 'height'].map((name) => Number.parseFloat(root.getAttribute(name) ?? ''));
  const isUsable = (size: number[]) => size.length === 2 && size.every((side) => side > 0);
  // The viewBox wins over the attributes, and 100 by 100 stands in when neither gives two positive
  // numbers; a missing attribute parses to NaN, which fails the test. A viewBox of `0 0 24 12`
  // gives a scale of 1024 / 24, so the picture becomes 1024 by 512.
  const [width = 100, height = 100] = [viewBox.slice(2), given].find(isUsable) ?? [];
  const scale = TEX / Math.max(width, height);
  root.setAttribute('width', String(Math.round(width * scale)));
  root.setAttribute('height', String(Math.round(height * scale)));
  // An SVG loaded as an image takes no colour from the page, so `currentColor` would come out
  // black unless the markup sets a colour.
  const markup = new XMLSerializer().serializeToString(svg).replaceAll('currentColor', '#ffffff');
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(markup)}`;
}

/** A logo is the address of a picture, or SVG markup. */
export const logoUrl = (logo: string): string => (logo.trimStart().startsWith('<') ? svgToUrl(logo) : logo);

function loadImage(src: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    // Else its pixels can't be read back.
    if (!src.startsWith('data:')) image.crossOrigin = 'anonymous';
    image.onload = () => resolve(image);
    image.onerror = () => reject(failure('the logo could not be loaded'));
    image.src = src;
  });
}

function paint(source: CanvasImageSource, x: number, y: number, width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width: TEX, height: TEX });
  const ctx = canvas.getContext('2d', { willReadFrequently: true })!;
  ctx.imageSmoothingQuality = 'high';
  ctx.drawImage(source, x, y, width, height);
  return ctx;
}

const pixelsOf = (ctx: CanvasRenderingContext2D) => ctx.getImageData(0, 0, TEX, TEX);

function isOpaque(pixels: Uint8ClampedArray): boolean {
  for (let at = 3; at < pixels.length; at += 4 * 97) if (pixels[at]! < 250) return false;
  return true;
}

/** Makes what has the colour of the plain background transparent. */
function keyOut(pixels: Uint8ClampedArray, [red, green, blue]: Uint8ClampedArray): void {
  for (let at = 0; at < pixels.length; at += 4) {
    const distance = Math.sqrt(
      (pixels[at]! - red!) ** 2 + (pixels[at + 1]! - green!) ** 2 + (pixels[at + 2]! - blue!) ** 2,
    );
    // Black and white lie about 441 apart, the greatest distance there is. The ramp from 8% to 28%
    // of that keeps edges soft: a distance of 79 gives (0.179 - 0.08) / 0.2, about half the alpha.
    pixels[at + 3] = Math.round(pixels[at + 3]! * clamp((distance / 441 - 0.08) / 0.2));
  }
}

function boundingBox(pixels: Uint8ClampedArray) {
  const box = { left: TEX, top: TEX, right: 0, bottom: 0 };
  for (let y = 0; y < TEX; y++) {
    for (let x = 0; x < TEX; x++) {
      if (pixels[4 * (y * TEX + x) + 3]! <= 8) continue;
      box.left = Math.min(box.left, x);
      box.top = Math.min(box.top, y);
      // One past the last pixel, so that differences are sizes: columns 100 to 299 give 300 - 100
      // = 200.
      box.right = Math.max(box.right, x + 1);
      box.bottom = y + 1;
    }
  }
  if (box.right === 0) throw failure('the logo is empty');
  return box;
}

/** What the picture really covers, centred and at a fixed size, whatever margins it has. */
function fitToTexture(source: CanvasImageSource, sw: number, sh: number): CanvasRenderingContext2D {
  const contain = TEX / Math.max(sw, sh);
  const [width, height] = [sw * contain, sh * contain];
  const [x, y] = [(TEX - width) / 2, (TEX - height) / 2];
  const { data } = pixelsOf(paint(source, x, y, width, height));
  const background = isOpaque(data) ? data.slice(0, 3) : null;
  if (background) keyOut(data, background);

  const { left, top, right, bottom } = boundingBox(data);
  const scale = (TEX * BOX) / Math.max(right - left, bottom - top);
  // Maps a coordinate of the first painting to the second, with the middle of the box on that of
  // the texture. For a box 384 wide the scale is 768 / 384 = 2, and with its middle at 312 an edge
  // at 0 lands at 512 - 624 = -112. Only margin is cut off there.
  const placed = (edge: number, middle: number) => TEX / 2 + (edge - middle) * scale;
  const fitted = paint(
    source,
    placed(x, (left + right) / 2),
    placed(y, (top + bottom) / 2),
    width * scale,
    height * scale,
  );
  // The second painting starts from the source again, which brings the background back.
  if (background) {
    const image = pixelsOf(fitted);
    keyOut(image.data, background);
    fitted.putImageData(image, 0, 0);
  }
  return fitted;
}

/** In a Web Worker, which goes afterwards: the transform is too long for one task of the page. */
function sdfInWorker(pixels: Uint8ClampedArray): Promise<Float32Array> {
  const worker = new Worker(new URL('./distance-field.worker.ts', import.meta.url), { type: 'module' });
  return new Promise<Float32Array>((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = () => reject(failure('the distance field could not be made'));
    // Transferred, which leaves `pixels` empty on this side, so the caller must not need them any
    // more.
    worker.postMessage(pixels, [pixels.buffer]);
  }).finally(() => worker.terminate());
}

async function prepare(logo: string): Promise<LogoData> {
  const image = await loadImage(logoUrl(logo));
  const fitted = fitToTexture(image, image.naturalWidth || TEX, image.naturalHeight || TEX);
  return { canvas: fitted.canvas, sdf: await sdfInWorker(pixelsOf(fitted).data) };
}

const logoCache = new Map<string, Promise<LogoData>>();

/** Once for each logo and window; one that failed is tried again the next time. */
export function loadLogo(logo: string): Promise<LogoData> {
  let job = logoCache.get(logo);
  if (!job) {
    job = prepare(logo);
    logoCache.set(logo, job);
    // Callers still see the failure, since they get `job` and not the promise that this `catch`
    // makes.
    job.catch(() => logoCache.delete(logo));
  }
  return job;
}
