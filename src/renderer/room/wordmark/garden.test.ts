/*
 * Checks the layout and the lean without a real canvas, as laying out needs nothing but text
 * widths. It covers repeatability from a seed, blooms keeping inside the canvas, and the lean
 * coming to rest.
 */
import { expect, test } from 'vitest';
import { updateLean } from './draw-garden';
import { buildGarden } from './garden';
import { mulberry32 } from './geometry';

const ctx = { font: '', measureText: (ch: string) => ({ width: ch === 'N' ? 75 : 55 }) };

test('one seed gives one garden, with the same plants at any size', () => {
  expect(mulberry32(1)()).toBe(0.6270739405881613);
  const garden = buildGarden(ctx, 856, 246, 7);
  expect(buildGarden(ctx, 856, 246, 7)).toEqual(garden);
  expect(buildGarden(ctx, 856, 246, 8).stems).not.toEqual(garden.stems);
  // Points are in multiples of the font size, so they match across canvas sizes; six decimals
  // absorb rounding errors.
  const ends = ({ stems }: typeof garden) => stems.map(({ pts }) => pts.at(-1)!.x.toFixed(6));
  expect(ends(buildGarden(ctx, 400, 200, 7))).toEqual(ends(garden));
});

test.each([
  [856, 280],
  [856, 200],
  [420, 200],
])('blooms stay inside a canvas of %i by %i', (width, height) => {
  for (let seed = 0; seed < 300; seed++) {
    const { letters, blooms, size } = buildGarden(ctx, width, height, seed * 3_000_017);
    const outside = blooms.filter((bloom) => {
      const { x, baseY } = letters[bloom.letter]!;
      // The same margin for poppies as in buildGarden, since petals reach beyond the radius.
      const reach = bloom.size * size * (bloom.kind === 'poppy' ? 1.3 : 1);
      const [across, down] = [x + bloom.x * size, baseY + bloom.y * size];
      return !(down - reach > 0 && down + reach < height && across - reach > 0 && across + reach < width);
    });
    expect(outside).toEqual([]);
  }
});

test('plants lean towards a near pointer only, and come to rest', () => {
  const garden = buildGarden(ctx, 856, 246, 7);
  const [first, last] = [garden.letters[0]!, garden.letters[4]!];
  // Ends once updateLean reports rest; a lean that never settled would loop here forever.
  while (updateLean(garden, { x: first.x - 150, y: 130 }, 16));
  expect(first.leanX).toBeLessThan(-0.5);
  expect(last.leanX).toBeCloseTo(0);
  while (updateLean(garden, null, 16));
  expect(first.leanX).toBeCloseTo(0, 1);
});
