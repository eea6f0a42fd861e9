import { expect, test } from 'vitest';
import { cutPatch, isCut } from './cut-patch';

const file = (name: string, length: number) =>
  `diff --git a/${name} b/${name}\n@@ -1 +1 @@\n+`.padEnd(length - 1, name).concat('\n');

test('the longest files are shortened to the same length, and the others stay whole', () => {
  const short = [file('a', 900), file('b', 2500)];
  const patch = [file('X', 90_000), ...short, file('Y', 8000)].join('');
  const cut = cutPatch(patch, 10_000);
  expect(cut).toHaveLength(10_000);
  const files = cut.split(/^(?=diff )/m);
  expect(files.map((each) => [each.length, isCut(each)])).toEqual([
    [3300, true],
    [900, false],
    [2500, false],
    [3300, true],
  ]);
  // It is cut again and again while git still prints the last file.
  expect(cutPatch(cutPatch(patch, 10_000) + 'Y'.repeat(5000), 10_000)).toBe(cut);
});

test('of thousands of files as many are shown as there is room for', () => {
  const patch = Array.from({ length: 5000 }, (_, index) => file(`${index}`, 100)).join('');
  expect(cutPatch(patch, 20_050)).toBe(patch.slice(0, 20_050));
});
