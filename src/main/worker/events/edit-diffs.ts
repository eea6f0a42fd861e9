/*
 * Makes unified diffs for the file changes of agent tools, from what a call reports or from what
 * it was asked to do. `diffFromToolEvent` tries the result first and turns to the arguments when
 * that gives an empty text. Both ways pass on a diff that is already there, or else make one from
 * the texts they find. An empty string means that there is no diff to show; in the inner helpers,
 * `undefined` means that a shape was not found and the next one should be tried.
 */
import { isObject, type JsonRecord } from '../../../common/json-record';
import { asRecord, bareToolName, firstText, isBlank } from './json';
import { unwrapToolResultPayload } from './tool-results';

/**
 * Tested on the name in lower case without its `ToolCall` ending, and only at the beginning, so
 * `editnotebook` passes as an `edit`.
 */
const EDIT_TOOL_RE = /^(write|edit|strreplace|searchreplace|delete|applypatch|create|updatefile)/;
const WRITE_TOOL_RE = /^(write|create|updatefile|editnotebook)/;
/**
 * The order counts: the first key whose text is not empty is the one looked at.
 */
const READY_DIFF_KEYS = ['diffString', 'diff', 'unifiedDiff', 'unified_diff', 'patch'];
const CONTENT_KEYS = ['fileText', 'file_text', 'contents', 'content', 'new_contents', 'newContents', 'text'];

export function isEditTool(name: string): boolean {
  return EDIT_TOOL_RE.test(bareToolName(name));
}

/** One patch may change several files. Each is a call of its own, so that each has its diff and can be put back. */
export const fileCallId = (callId: string, n: number) => (n === 0 ? callId : `${callId}:${n}`);

/**
 * The space after `@@` is part of the test: a patch whose only marks are bare `@@` lines does not
 * count as ready, and `framedPatch` gives it file headers.
 */
const holdsDiff = (text: string) => text.includes('diff --git') || text.includes('@@ ');

/** One hunk that replaces the whole text before by the whole text after; empty when they are equal. */
export function buildUnifiedDiff(filePath: string, before: string, after: string): string {
  if (before === after) return '';
  // `.\a\b` becomes `./a/b` and then `a/b`. The slashes must be turned first, or the leading `./`
  // would not be found.
  const path = filePath.replaceAll('\\', '/').replace(/^\.\//, '') || 'file';
  const removed = linesOf(before);
  const added = linesOf(after);
  return [
    `diff --git a/${path} b/${path}`,
    ...(after ? [] : ['deleted file mode 100644']),
    ...(before ? [] : ['new file mode 100644']),
    before ? `--- a/${path}` : '--- /dev/null',
    after ? `+++ b/${path}` : '+++ /dev/null',
    `@@ -${before ? 1 : 0},${removed.length} +${after ? 1 : 0},${added.length} @@`,
    ...removed.map((line) => `-${line}`),
    ...added.map((line) => `+${line}`),
  ].join('\n');
}

/**
 * A line break at the end closes the last line and opens no new one: `x\ny\n` gives two lines. An
 * empty text gives none, where `split` alone would give one empty line and a wrong count in the
 * hunk header.
 */
function linesOf(text: string): string[] {
  return text ? text.replace(/\n$/, '').split('\n') : [];
}

/** The diff that a tool's result holds, or that its new file content makes. */
export function diffFromToolResult(result: unknown, pathHint?: string): string {
  const payload = unwrapToolResultPayload(result);
  if (!payload) return '';
  const ready = firstText(payload, READY_DIFF_KEYS);
  if (ready && holdsDiff(ready)) return ready.trim();

  const path = firstText(payload, ['path']) || pathHint || 'file';
  // A text with no line that starts with `+` or `-` is taken for prose and passed over, so the new
  // content gets its turn.
  const bare = typeof payload.diffString === 'string' ? payload.diffString.trim() : '';
  const lines = bare.split('\n');
  const removed = lines.filter((line) => line.startsWith('-')).length;
  const added = lines.filter((line) => line.startsWith('+')).length;
  if (removed + added > 0) return `${fileHeader(path)}\n@@ -1,${removed} +1,${added} @@\n${bare}`;

  // The text before is not known here, so the file is shown as new and its lines as added.
  const content = firstText(payload, ['afterFullFileContent', 'afterContent']);
  return content ? buildUnifiedDiff(path, '', content) : '';
}

const fileHeader = (path: string) => `diff --git a/${path} b/${path}\n--- a/${path}\n+++ b/${path}`;

/** The diff that a call's arguments describe; each tool has its own way of naming old and new. */
export function diffFromToolArgs(name: string, args: JsonRecord | undefined): string {
  if (!args) return '';
  const tool = bareToolName(name);
  const path = firstText(args, ['path', 'file_path', 'target_file', 'filePath']) ?? 'file';

  // An empty diff from equal texts is an answer too: `??` and the test against `undefined` keep
  // it, so nothing further down is tried.
  const replaced =
    replacement(
      path,
      args,
      ['old_string', 'oldString', 'old_str', 'OldString'],
      ['new_string', 'newString', 'new_str', 'NewString'],
    ) ?? nestedReplacement(path, args.strReplace);
  if (replaced !== undefined) return replaced;

  const edits = asRecord(args.multiStrReplace)?.edits;
  // Entries that are no record, lack a text or change nothing drop out. The others keep a file
  // header of their own, though they share one path.
  const several = Array.isArray(edits) ? edits.map((edit) => nestedReplacement(path, edit)).filter(Boolean) : [];
  if (several.length > 0) return several.join('\n');

  const patch = isObject(args.applyPatch) ? firstText(args.applyPatch, ['patchContent', 'patch']) : undefined;
  if (patch && !isBlank(patch)) return framedPatch(path, patch);

  const content = firstText(args, CONTENT_KEYS);
  // Content stands for the whole file only with a writing tool, or with a plain `edit` that
  // carries none of the edit records. A `read` with `content` gives no diff.
  const writes = WRITE_TOOL_RE.test(tool) || (tool === 'edit' && !EDIT_RECORDS.some((key) => isObject(args[key])));
  if (content && writes) return buildUnifiedDiff(path, '', content);

  // The tool's name doesn't matter here, only that the text holds a diff.
  for (const key of ['patch', 'unifiedDiff', 'unified_diff']) {
    const ready = args[key];
    if (typeof ready === 'string' && holdsDiff(ready)) return ready.trim();
  }
  // The deleted text is not known, so one made-up line stands for it. It must not be empty:
  // `buildUnifiedDiff` would see two equal texts and return nothing.
  return tool.startsWith('delete') ? buildUnifiedDiff(path, `/* deleted: ${path} */\n`, '') : '';
}

const EDIT_RECORDS = ['strReplace', 'multiStrReplace', 'applyPatch'];

/** Nothing unless both texts are there; an empty diff when they are equal. */
function replacement(path: string, args: JsonRecord, oldKeys: string[], newKeys: string[]): string | undefined {
  const before = firstText(args, oldKeys);
  const after = firstText(args, newKeys);
  return before && after ? buildUnifiedDiff(path, before, after) : undefined;
}

function nestedReplacement(path: string, edit: unknown): string | undefined {
  return isObject(edit) ? replacement(path, edit, ['oldText', 'old_string'], ['newText', 'new_string']) : undefined;
}

function framedPatch(path: string, patch: string): string {
  const body = patch.trim();
  if (holdsDiff(patch)) return body;
  // `-a`, `+b` gets the file headers and a bare `@@` line; a patch that begins with `@@` keeps its
  // own.
  return `${fileHeader(path)}\n${body.startsWith('@@') ? '' : '@@\n'}${body}`;
}

export function diffFromToolEvent(name: string, args: JsonRecord, result: unknown): string {
  const hint = typeof args.path === 'string' ? args.path : undefined;
  return diffFromToolResult(result, hint) || diffFromToolArgs(name, args);
}
