import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import { diffStats } from './diff-stats';

const patch = (path: string, header: string, lines: string) =>
  `diff --git a/${path} b/${path}\n${header}--- a/${path}\n+++ b/${path}\n@@ -1 +1 @@\n${lines}`;
const created = (path: string, lines: string) => patch(path, 'new file mode 100644\n', lines);
const early = (path: string, lines: string) => patch(path, 'index 1a2b3c4..5d6e7f8 100644\n', lines);
const edited = (path: string, lines: string) => patch(path, '', lines);

test.each<[string, string[], [number, number, number]]>([
  ['a new file that is then edited', [created('a', '+1\n+2'), edited('a', '-2\n+3')], [1, 3, 1]],
  ['several edits of two files', [edited('a', '-1\n+2'), edited('b', '+1'), edited('a', '-3\n+4')], [2, 3, 2]],
  ['early edits, each with the whole diff', [early('a', '-1\n+2'), early('a', '-1\n+2\n+3')], [1, 2, 1]],
  ['lines that look like file names', [edited('a', '--- note\n+++i\n+')], [1, 2, 1]],
  ['patches that name no file', ['+1', '+2'], [2, 2, 0]],
])('%s', (_, patches, [files, added, removed]) => {
  const calls = patches.map((diffPatch, at) => ({ id: `m${at}`, role: 'tool', diffPatch }) as ChatMessage);
  expect(diffStats(calls)).toEqual({ files, added, removed });
});
