import { clamp } from '../../../lib/curves';

/** World units with y up. On screen x runs to the lower right and z to the lower left. */
export type Vec3 = [x: number, y: number, z: number];

export const ZERO_VEC: Vec3 = [0, 0, 0];

export const addVec = (a: Vec3, b: Vec3): Vec3 => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];

/** From 0 to 1, flat at both ends: the easing of everything in the scene. */
export function smootherstep(t: number): number {
  const x = clamp(t);
  return x * x * x * (x * (6 * x - 15) + 10);
}
