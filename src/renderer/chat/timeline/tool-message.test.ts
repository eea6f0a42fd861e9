import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import { resolveToolPath, toolCallTitle, toolCategoryFor } from './tool-message';

const PATCH =
  'diff --git a/src/a b/c.ts b/src/a b/c.ts\n--- a/src/a b/c.ts\n+++ b/src/a b/c.ts\n@@ -1 +1 @@\n-x\n+y\n+z\n';

const call = (toolName: string, content = '', fields: Partial<ChatMessage> = {}) => ({ toolName, content, ...fields });

test.each<[string, Partial<ChatMessage>, string]>([
  ['editToolCall', {}, 'edit'],
  ['Shell', { diffPatch: PATCH }, 'edit'],
  ['TodoWrite', { diffPatch: PATCH }, 'todo'],
  ['mytodolist', {}, 'todo'],
  ['Web_Search', {}, 'search'],
  ['read-file', {}, 'read'],
  ['shellToolCall', {}, 'terminal'],
  ['search_files', {}, 'other'],
  ['constructor', {}, 'other'],
])('%s is a call of its kind', (name, fields, category) => {
  expect(toolCategoryFor(call(name, '', fields))).toBe(category);
});

test.each<[string, string | undefined, string | undefined]>([
  ['', PATCH, 'src/a'],
  ['', '--- a/old.ts\n+++ b/new.ts\n', 'new.ts'],
  ['', '--- a/old.ts\n+++ /dev/null\n', 'old.ts'],
  ['docs/plan', undefined, 'docs/plan'],
  ['README.md', undefined, 'README.md'],
  ['README', undefined, undefined],
  ['{"input":"src/a.ts","output":"<error>No</error>"}', undefined, 'src/a.ts'],
  ['{"query":"a","output":"b/c"}', undefined, undefined],
  ['a/b\nc', undefined, undefined],
])('the file of "%s"', (content, diffPatch, path) => {
  expect(resolveToolPath(call('Read', content, { diffPatch }))).toBe(path);
});

test('edits are named after their file, other calls after their tool', () => {
  expect(toolCallTitle(call('Write', 'src/deep/one.ts'))).toBe('one.ts');
  expect(toolCallTitle(call('readToolCall', 'src/deep/one.ts'))).toBe('read');
  expect(toolCallTitle(call('ToolCall'))).toBe('tool');
});
