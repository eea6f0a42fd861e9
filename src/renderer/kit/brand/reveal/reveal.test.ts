import { expect, test } from 'vitest';
import { buildSdf, TEX } from './distance-field';
import { LOOKS } from './looks';
import { advance, FROM_START } from './playback';
import { frameAt, timeToReach } from './timeline';

test('the field is the exact distance from the edge, finer than a pixel where one is partly covered', () => {
  const pixels = new Uint8ClampedArray(4 * TEX * TEX);
  const cover = (x: number, y: number, alpha: number) => pixels.fill(alpha, 4 * (y * TEX + x), 4 * (y * TEX + x + 1));
  for (let y = 100; y < 300; y++) {
    for (let x = 100; x < 300; x++) cover(x, y, 255);
    cover(300, y, 64);
  }
  const sdf = buildSdf(pixels);
  const at = (x: number, y: number) => Number((sdf[y * TEX + x]! * TEX).toFixed(2));
  expect([at(99, 200), at(100, 200), at(150, 200), at(70, 60)]).toEqual([1, -1, -51, 50]);
  expect([at(300, 200), at(301, 200)]).toEqual([0.25, 1.03]);
});

test('a drop becomes a tile, and the bare logo stays', () => {
  expect(timeToReach(0.85, 0.42, 1)).toBeCloseTo(0.225, 2);
  expect(frameAt(0.2, LOOKS.light)).toMatchObject({ uShapeN: 2, uDrop: 1, uRipA: 0, uBare: 0, uLightGlass: 1 });
  expect(frameAt(2, LOOKS.dark).uShapeN).toBeCloseTo(5);
  const end = frameAt(3.5, LOOKS.dark);
  expect([end.uBare, end.uLightGlass]).toEqual([1, 0]);
  expect(end.uPlateAlpha).toBeCloseTo(0);
});

test('a loop holds, fades and begins again; a stall, a fixed time and reduced motion', () => {
  const inputs = { settings: { ...LOOKS.light, hold: 1.2 }, loop: true, speed: 1.5 };
  const after = (seconds: number, loop = true) =>
    Array.from({ length: seconds * 100 }).reduce<typeof FROM_START>(
      (now) => advance(now, 0.01, { ...inputs, loop }, false),
      FROM_START,
    );
  expect(after(3.5)).toMatchObject({ time: 3.5, outro: 0 });
  expect(after(3.79).outro).toBeCloseTo(0.5, 1);
  expect(after(4.25).time).toBeLessThan(0.5);
  expect(after(5, false)).toMatchObject({ time: 3.5, playing: false });
  expect(advance(FROM_START, 1, inputs, false).time).toBeCloseTo(0.15);
  expect(advance(FROM_START, 0, { ...inputs, time: 9 }, false)).toMatchObject({ outro: 1, playing: false });
  expect(advance(FROM_START, 0, inputs, true)).toMatchObject({ time: 3.5, playing: false });
});
