import { expect, test } from 'vitest';
import { type FailureCode, isFailure } from './failure-codes';

test.each<[string, FailureCode]>([
  ['Worker is at max concurrent agents (4)', 'worker_full'],
  ["Claude Code has no usable login in Nuvra's worker. Quit Nuvra completely and reopen it.", 'needs_key'],
  ['This machine was removed from Nuvra. Connect it with a new setup token.', 'machine_removed'],
  ['Connect GitHub to list repositories', 'github_not_connected'],
  ['Nothing was pushed: the agent left a rebase unfinished.', 'needs_run'],
  ['Doc not found', 'doc_not_found'],
  ['The slug “q4-plan” is in use. Try a different one.', 'slug_refused'],
])('an older program’s “%s” is known as %s, and a newer one’s code counts more', (message, code) => {
  expect(isFailure(new Error(message), code)).toBe(true);
  expect(isFailure({ message, code: 'rate_limit' }, code)).toBe(false);
  expect(isFailure({ message: 'In other words', code }, code)).toBe(true);
});
