/*
 * Runs results in the shapes that tools report through the formatter and the failure check, and
 * compares the exact text. The rows also fix which field wins and when the arguments or the given
 * fallback step in.
 */
import { describe, expect, it } from 'vitest';
import { TOOL_RESULT_DETAIL_LIMIT } from '../../../common/tool-detail';
import { formatToolResultDetail, toolResultError } from './tool-results';

describe('the text of a finished call', () => {
  const ls = { command: 'ls' };
  // With a command in the arguments, the output gets `$ ls` and an empty line above it, unless it
  // shows the command already. `{ entries: [] }` gives an empty body, which still counts as an
  // answer, so `ls` stands alone instead of the fallback.
  it.each<[string, Record<string, unknown> | undefined, unknown, string]>([
    ['output of a command', ls, { success: { stdout: 'a\n', stderr: '', exitCode: 0 } }, '$ ls\n\nexit 0\na'],
    ['output and errors', undefined, { stdout: 'a', stderr: 'b' }, 'a\n--- stderr ---\nb'],
    ['only an exit code', ls, { stdout: '', exit_code: 1 }, '$ ls\n\nexit 1'],
    ['output that shows its command', ls, '$ ls\na', '$ ls\na'],
    ['output that is its command', ls, 'ls\n', 'ls'],
    ['an empty list', ls, { entries: [] }, 'ls'],
    ['a list of files', undefined, { files: ['a', { b: 1 }] }, 'a\n{"b":1}'],
    ['matches', undefined, { matches: [1] }, '[\n  1\n]'],
    ['content parts', undefined, { content: [{ text: 'a' }, { text: { text: 'b' } }, 7, 'c'] }, 'a\nb\nc'],
    ['counted lines', { path: 'x' }, { diffString: '+a', linesAdded: 3 }, 'x (+3/-0)'],
    ['a diff without counts', undefined, { diffString: '+a', path: 'y' }, 'y'],
    ['a new file', { path: 'x' }, { linesCreated: 2 }, 'x · 2 lines'],
    ['a summary for the model', undefined, { resultForModel: 'Edited', linesRemoved: 1 }, 'Edited (+0/-1)'],
    ['a to-do list', { todos: [{ content: 'a' }] }, undefined, '1 todo · 1 pending'],
    ['nothing', undefined, null, 'fallback'],
  ])('%s', (_, args, result, detail) => {
    expect(formatToolResultDetail('tool', args, result, 'fallback')).toBe(detail);
  });

  it('keeps the first 100000 characters', () => {
    const whole = 'x'.repeat(TOOL_RESULT_DETAIL_LIMIT);
    expect(formatToolResultDetail('read', undefined, whole)).toBe(whole);
    // One character over the limit is enough for the cut, and the mark comes on top of the limit.
    expect(formatToolResultDetail('read', undefined, `${whole}x`)).toBe(`${whole}\n…(truncated)`);
  });
});

// The mere key `failure` is enough, even with null. An `error` beside `success` does not count,
// and neither does the plain string `error`. `isError` is read inside the payload and takes its
// reason from the content there.
it.each<[unknown, string | undefined]>([
  [{ status: 'error' }, 'Tool failed'],
  [{ failure: null }, 'Tool failed'],
  [{ rejected: { reason: ' Not now ' } }, 'Not now'],
  [{ rejected: {} }, 'Rejected'],
  [{ error: 'Gone', success: {} }, undefined],
  [{ error: { message: 'Gone' } }, 'Gone'],
  [{ success: { isError: true, content: [{ text: 'No access' }] } }, 'No access'],
  [{ success: { isError: true } }, 'Tool returned an error'],
  ['error', undefined],
])('tells from %j whether the call failed', (result, failure) => {
  expect(toolResultError(result)).toBe(failure);
});
