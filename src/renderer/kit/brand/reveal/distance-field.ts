/** The side of the logo's textures, in pixels. */
export const TEX = 1024;
/** How much of that side the logo fills. */
export const BOX = 0.75;

const INF = 1e20;

/** Scratch space for one line: its values, and the roots and left ends of the parabolas of its lower envelope. */
interface Envelope {
  f: Float64Array;
  v: Uint16Array;
  z: Float64Array;
}

/** Felzenszwalb and Huttenlocher's exact transform to squared distances, along one line of the grid. */
function edt1d(grid: Float64Array, offset: number, stride: number, { f, v, z }: Envelope): void {
  for (let q = 0; q < TEX; q++) f[q] = grid[offset + q * stride]!;
  v[0] = 0;
  z[0] = -INF;
  z[1] = INF;
  for (let q = 1, k = 0; q < TEX; q++) {
    let crossing: number;
    do {
      const r = v[k]!;
      crossing = (f[q]! + q * q - (f[r]! + r * r)) / (2 * (q - r));
    } while (crossing <= z[k]! && --k >= 0);
    k++;
    v[k] = q;
    z[k] = crossing;
    z[k + 1] = INF;
  }
  for (let q = 0, k = 0; q < TEX; q++) {
    while (z[k + 1]! < q) k++;
    const r = v[k]!;
    grid[offset + q * stride] = f[r]! + (q - r) * (q - r);
  }
}

function edt(grid: Float64Array, envelope: Envelope): void {
  for (let x = 0; x < TEX; x++) edt1d(grid, x, TEX, envelope);
  for (let y = 0; y < TEX; y++) edt1d(grid, y * TEX, 1, envelope);
}

/** Each RGBA pixel's distance from the logo's edge, as a fraction of the side; negative inside. */
export function buildSdf(pixels: Uint8ClampedArray): Float32Array<ArrayBuffer> {
  const outer = new Float64Array(TEX * TEX);
  const inner = new Float64Array(TEX * TEX);
  for (let index = 0; index < outer.length; index++) {
    const alpha = pixels[4 * index + 3]! / 255;
    // A pixel that is partly covered lies less than a pixel from the edge.
    if (alpha < 0.5) outer[index] = alpha === 0 ? INF : (0.5 - alpha) ** 2;
    else inner[index] = alpha === 1 ? INF : (0.5 - alpha) ** 2;
  }
  const envelope = { f: new Float64Array(TEX), v: new Uint16Array(TEX), z: new Float64Array(TEX + 1) };
  edt(outer, envelope);
  edt(inner, envelope);
  const sdf = new Float32Array(TEX * TEX);
  for (let index = 0; index < sdf.length; index++)
    sdf[index] = (Math.sqrt(outer[index]!) - Math.sqrt(inner[index]!)) / TEX;
  return sdf;
}
