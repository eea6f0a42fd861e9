/*
 * Compares expected diffs as exact text, for a call's arguments, for its result and for two whole
 * texts. `changed` and `created` write the headers and hunks out themselves instead of calling
 * `buildUnifiedDiff`, so a slip there can't slip into the expectation too. The tables use `toBe`,
 * so even a stray line break at the end fails.
 */
import { describe, expect, it } from 'vitest';
import { buildUnifiedDiff, diffFromToolArgs, diffFromToolResult, isEditTool } from './edit-diffs';

const lines = (...all: string[]) => all.join('\n');
/**
 * Fits only one line replaced by one line, as the hunk header fixes both counts at 1.
 */
const changed = (path: string, from: string, to: string) =>
  lines(`diff --git a/${path} b/${path}`, `--- a/${path}`, `+++ b/${path}`, '@@ -1,1 +1,1 @@', `-${from}`, `+${to}`);
const created = (path: string, ...added: string[]) =>
  lines(
    `diff --git a/${path} b/${path}`,
    'new file mode 100644',
    '--- /dev/null',
    `+++ b/${path}`,
    `@@ -0,0 +1,${added.length} @@`,
    ...added.map((line) => `+${line}`),
  );

it('knows edits by the beginning of their names', () => {
  // `editToolCall` loses its ending before it is matched. `MultiEdit` fails because `edit` does
  // not stand at its beginning.
  const names = ['Write', 'editToolCall', 'EditNotebook', 'deleteFile', 'apply_patch', 'MultiEdit', 'Read'];
  expect(names.filter(isEditTool)).toEqual(['Write', 'editToolCall', 'EditNotebook', 'deleteFile']);
});

describe('a diff from what a call was asked to do', () => {
  // Equal texts answer with an empty diff and keep `content: 'all'` from being read. The 7 among
  // the edits is no record and drops out. An empty `strReplace` yields nothing itself, yet still
  // stops an `edit` from taking `content` for a new file.
  it.each<[string, Record<string, unknown>, string]>([
    ['write', { path: 'f', contents: 'x\ny\n' }, created('f', 'x', 'y')],
    [
      'edit',
      { file_path: '.\\a\\b', old_string: 'a', new_string: 'b' },
      changed('./a/b', 'a', 'b').replaceAll('./a', 'a'),
    ],
    ['edit', { path: 'f', old_string: 'a', new_string: 'a', content: 'all' }, ''],
    ['edit', { path: 'f', old_string: 'a', new_string: '' }, ''],
    ['edit', { path: 'f', strReplace: { oldText: 'a', newText: 'b' } }, changed('f', 'a', 'b')],
    [
      'edit',
      {
        path: 'f',
        multiStrReplace: { edits: [{ oldText: 'a', newText: 'b' }, 7, { old_string: 'c', new_string: 'd' }] },
      },
      lines(changed('f', 'a', 'b'), changed('f', 'c', 'd')),
    ],
    [
      'edit',
      { path: 'f', applyPatch: { patch: '-a\n+b\n' } },
      lines('diff --git a/f b/f', '--- a/f', '+++ b/f', '@@', '-a', '+b'),
    ],
    ['edit', { path: 'f', content: 'x' }, created('f', 'x')],
    ['edit', { path: 'f', content: 'x', strReplace: {} }, ''],
    ['read', { path: 'f', content: 'x' }, ''],
    ['read', { patch: '@@ -1 +1 @@\n' }, '@@ -1 +1 @@'],
    [
      'delete',
      { path: 'f' },
      lines(
        'diff --git a/f b/f',
        'deleted file mode 100644',
        '--- a/f',
        '+++ /dev/null',
        '@@ -1,1 +0,0 @@',
        '-/* deleted: f */',
      ),
    ],
  ])('%s %j', (name, args, diff) => {
    expect(diffFromToolArgs(name, args)).toBe(diff);
  });
});

describe('a diff from what a call reports', () => {
  // A diff inside `success` wins over the content beside it. A plain string is no record, so it
  // gives nothing even when it reads like a diff.
  it.each<[unknown, string]>([
    [{ success: { diff: '\ndiff --git a/x b/x\n', afterContent: 'y' } }, 'diff --git a/x b/x'],
    [
      { diffString: ' a\n-b\n+c\n+d' },
      lines('diff --git a/f b/f', '--- a/f', '+++ b/f', '@@ -1,1 +1,2 @@', 'a', '-b', '+c', '+d'),
    ],
    [{ diffString: 'no lines of a diff' }, ''],
    [{ diffString: 'no lines of a diff', path: 'g', afterFullFileContent: 'x' }, created('g', 'x')],
    ['diff --git a/x b/x', ''],
  ])('%j', (result, diff) => {
    expect(diffFromToolResult(result, 'f')).toBe(diff);
  });
});

it('replaces a whole text in one hunk', () => {
  // An empty path becomes `file`, and the line break after `c` opens no second line, so the counts
  // are 2 and 1.
  expect(buildUnifiedDiff('', 'a\nb', 'c\n')).toBe(
    lines('diff --git a/file b/file', '--- a/file', '+++ b/file', '@@ -1,2 +1,1 @@', '-a', '-b', '+c'),
  );
});
