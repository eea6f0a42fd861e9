/**
 * Small helpers for points, lengths, repeatable random numbers and a springy ease.
 */
export const TAU = 2 * Math.PI;

export interface Point {
  x: number;
  y: number;
}

/** Gives numbers from 0 up to 1. */
export type Random = () => number;

export function mulberry32(seed: number): Random {
  // Wraps the seed to 32 unsigned bits, so fractions are cut off and negative seeds work too.
  let state = seed >>> 0;
  return () => {
    state = (state + 1831565813) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // Dividing an unsigned 32-bit number by 2 ** 32 keeps the result below 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

export const distance = (from: Point, to: Point): number => Math.hypot(to.x - from.x, to.y - from.y);

/**
 * No points or a single one give 0.
 */
export const pathLength = (pts: readonly Point[]): number =>
  pts.reduce((sum, point, index) => (index > 0 ? sum + distance(pts[index - 1]!, point) : 0), 0);

/** Overshoots 1 before it settles there; `t` is in seconds. */
export const spring = (t: number): number => (t <= 0 ? 0 : 1 - Math.exp(-7 * t) * Math.cos(15 * t));
