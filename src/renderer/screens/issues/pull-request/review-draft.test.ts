import { expect, test } from 'vitest';
import type { PullRequestFile } from '../../../../common/pull-requests';
import { addPendingComment, EMPTY_REVIEW, placeNow } from './review-draft';

const file = (lines: string[], fields: Partial<PullRequestFile> = {}): PullRequestFile => ({
  path: 'pay.ts',
  status: 'modified',
  additions: lines.length,
  deletions: 0,
  patch: ['@@ -0,0 +1 @@', ...lines.map((line) => `+${line}`)].join('\n'),
  binary: false,
  sha: lines.join('\n'),
  ...fields,
});
const commentOn = (on: PullRequestFile, line: number) => addPendingComment(EMPTY_REVIEW, on, line).comments[0]!;

const PAY = ['function pay() {', '  const card = find();', '  if (!card)', '    return null;', '  charge(card);', '}'];
const REFUND = [
  'function refund() {',
  '  const bill = last();',
  '  if (!bill)',
  '    return null;',
  '  undo(bill);',
  '}',
];
const MORE = Array.from({ length: 12 }, (_, index) => `// Note ${index}`);

test.each<[string, string[], number | null]>([
  ['another function that now stands nearer', [...REFUND, ...MORE, ...PAY], 22],
  ['another function at its old number', [...REFUND, ...PAY], 10],
  ['a line that changed beside it', [...MORE, ...PAY.with(4, '  await charge(card);')], 16],
  ['lines that came before it', [...PAY.slice(0, 3), '    // Nobody pays', ...PAY.slice(3), ...REFUND], 5],
  ['another function, while its own has lost it', [...PAY.toSpliced(3, 1), ...REFUND], null],
  ['a copy of its function', [...MORE, ...PAY, ...PAY], null],
])('after a push a comment isn’t misled by %s', (_, now, line) => {
  const place = line && { path: 'pay.ts', line };
  expect(placeNow([file(now)], commentOn(file([...PAY, ...REFUND]), 4))).toEqual(place);
});

test.each(['a', 'b', 'c'])('a comment on the short function %s goes with it, and never to another like it', (name) => {
  const all = (names: string) => [...names].flatMap((each) => [`function ${each}() {`, '  return null;', '}']);
  const comment = commentOn(file(all('abc')), 3 * 'abc'.indexOf(name) + 2);
  const line = 3 * 'zabc'.indexOf(name) + 2;
  expect(placeNow([file(all('zabc'))], comment)).toEqual({ path: 'pay.ts', line });
  expect(placeNow([file(all('abc'.replace(name, '')))], comment)).toBeNull();
});

test('a comment stays in a file that no push has changed, and goes with one that is renamed twice', () => {
  const twice = [...PAY, ...PAY];
  const comment = commentOn(file(twice, { path: 'fee.ts', previousPath: 'pay.ts' }), 10);
  const others = [file(PAY, { path: 'other.ts' }), file(PAY, { path: 'fee.ts' })];
  const renamed = file(twice, { path: 'price.ts', previousPath: 'pay.ts' });
  expect(placeNow([...others, renamed], comment)).toEqual({ path: 'price.ts', line: 10 });
  expect(placeNow(others, comment)).toBeNull();
});

test('a comment of an earlier version, which knows only its line’s text, is found where it was', () => {
  const { around: _, sha: __, ...comment } = commentOn(file([...PAY, ...PAY]), 10);
  expect(placeNow([file([...PAY, ...PAY])], comment)).toEqual({ path: 'pay.ts', line: 10 });
  expect(placeNow([file([...MORE, ...PAY])], comment)).toEqual({ path: 'pay.ts', line: 16 });
  expect(placeNow([file([...PAY, ...PAY, ...PAY].slice(1))], comment)).toBeNull();
});
