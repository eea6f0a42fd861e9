import { expect, test } from 'vitest';
import { cpuTimeOf } from '../../../../test/cpu-time';
import { lookUpIn } from './run-changes';

test('of git’s names, folders stand for their files', () => {
  const isNamed = lookUpIn(['src/new/', 'src/new.ts', 'src/new/inner/', 'README.md', 'src/new/a.ts', 'src/new-b.ts']);
  const named = ['src/new/a.ts', 'src/new/inner/b.ts', 'src/new/z', 'src/new.ts', 'src/new-b.ts', 'README.md'];
  const others = ['src/new', 'src/new.tsx', 'src/newer/a.ts', 'src/a.ts', 'readme.md', 'a', 'z', ''];
  expect(named.filter((file) => !isNamed(file))).toEqual([]);
  expect(others.filter(isNamed)).toEqual([]);
  expect(lookUpIn([])('a')).toBe(false);
});

test.each([
  ['20,000 files', 20_000, (n: number) => `src/${n}.ts`],
  ['20,000 folders', 20_000, (n: number) => `src/${n}/`],
  ['1,500 folders in each other', 1500, (n: number) => 'a/'.repeat(n + 1)],
])('40,000 edits are soon found where a machine names %s', (_what, count, nameOf) => {
  const names = Array.from({ length: count }, (_, n) => nameOf(n));
  const files = Array.from({ length: 40_000 }, (_, n) => `${nameOf(n % count)}x`);
  expect(cpuTimeOf(() => files.filter(lookUpIn(names)))).toBeLessThan(1000);
});
