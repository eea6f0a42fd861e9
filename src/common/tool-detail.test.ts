import { expect, test } from 'vitest';
import { mergeToolStartAndResult, TOOL_RESULT_DETAIL_LIMIT } from './tool-detail';

test.each([
  ['nothing came back', 'Read', 'a.txt', '', 'a.txt'],
  ['no start was told', 'Read', undefined, 'text', 'text'],
  ['a command', 'Bash', ' ls ', 'a.txt\n', '$ ls\n\na.txt'],
  ['a command whose output repeats it', 'Bash', 'ls', '$ ls\n\na.txt', '$ ls\n\na.txt'],
  ['another tool', 'Read', 'ls', 'a.txt', '{"input":"ls","output":"a.txt"}'],
  ['arguments as JSON', 'Read', '{"path":"a"}', 'ok', '{"path":"a","output":"ok"}'],
  ['a result that tells both', 'Read', 'a', '{"input":"a","stdout":"b"}', '{"input":"a","stdout":"b"}'],
  ['a result of its own shape', 'Read', 'a', '{"input":null}', '{"input":"a","output":"{\\"input\\":null}"}'],
  ['a list is no record of arguments', 'Read', '[1]', 'ok', '{"input":"[1]","output":"ok"}'],
])('start and result of a call: %s', (_what, name, start, result, merged) => {
  expect(mergeToolStartAndResult(name, start, result)).toBe(merged);
});

test('only what is too long is cut', () => {
  const whole = 'x'.repeat(TOOL_RESULT_DETAIL_LIMIT);
  expect(mergeToolStartAndResult('Read', '', whole)).toBe(whole);
  expect(mergeToolStartAndResult('Read', '', `${whole}x`)).toBe(`${whole}\n…(truncated)`);
});

test('a long result is cut inside its JSON, which stays readable', () => {
  const merged = mergeToolStartAndResult('Read', 'a.txt', '"\n😀'.repeat(30_000));
  expect(merged.length).toBeLessThanOrEqual(TOOL_RESULT_DETAIL_LIMIT);
  expect(JSON.parse(merged)).toEqual({
    input: 'a.txt',
    output: expect.stringMatching(/^"\n.*😀\W{0,2}\n…\(truncated\)$/su),
  });
});
