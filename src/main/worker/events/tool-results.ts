/*
 * Turns a finished tool call's result, in whichever shape it comes, into the text for its card or
 * the reason why it failed. `unwrapToolResultPayload` takes off the wrapper, and the text and the
 * path are read from the record inside, while `toolResultError` looks at the wrapper too.
 * `formatToolResultDetail` tries the payload, then a plain text result, then to-dos in the
 * arguments, then the fallback.
 */
import { isObject, type JsonRecord } from '../../../common/json-record';
import { todosFromToolArgs } from '../../../common/todos';
import { formatToolTranscript, truncateDetail } from '../../../common/tool-detail';
import { asRecord, compactJson, firstFilledText, firstText, isBlank, toolPath } from './json';
import { isTodoTool, todoDetail } from './todos';
import { errorText } from './unknown-text';

/** The part of a tool's result that carries the data: many tools wrap it in how the call went. */
export function unwrapToolResultPayload(result: unknown): JsonRecord | undefined {
  if (!isObject(result)) return undefined;
  // Only an object counts as the payload: `{ error: 'Gone' }` stays whole, and so does `{ status:
  // 'success', value: 'x' }`.
  const wrapped = [result.success, result.failure, result.error].find(isObject);
  if (wrapped) return wrapped;
  const { status, value } = result;
  return (status === 'success' || status === 'error' || status === 'failure') && isObject(value) ? value : result;
}

/** Why the call failed; nothing when it did not. */
export function toolResultError(result: unknown): string | undefined {
  if (!isObject(result)) return undefined;
  if (result.status === 'error') return errorText(result.error) || 'Tool failed';
  // Having the key is enough, since its value may be null.
  if (Object.hasOwn(result, 'failure')) return errorText(result.failure) || 'Tool failed';
  if (Object.hasOwn(result, 'rejected')) return errorText(result.rejected) || 'Rejected';
  if (Object.hasOwn(result, 'error') && !Object.hasOwn(result, 'success'))
    return errorText(result.error) || 'Tool failed';
  // Read after the wrapper is off, so `{ success: { isError: true } }` is a failure too. Only
  // `true` itself counts.
  if (unwrapToolResultPayload(result)?.isError !== true) return undefined;
  return formatToolResultDetail('mcp', undefined, result, 'Tool returned an error');
}

export function pathFromToolResult(result: unknown): string | undefined {
  return toolPath(unwrapToolResultPayload(result));
}

/** The text of a finished call's card, from whichever shape its tool reports. */
export function formatToolResultDetail(
  name: string,
  args: JsonRecord | undefined,
  result: unknown,
  fallback = '',
): string {
  const payload = unwrapToolResultPayload(result);
  const shown = payload && payloadDetail(payload, args);
  // An empty text is an answer as well; only `undefined` says that no shape fitted and the search
  // goes on.
  if (shown !== undefined) return shown;
  if (typeof result === 'string' && !isBlank(result)) return finishResultDetail(args, result);
  if (args) {
    const todos = todosFromToolArgs(args);
    if (todos.length > 0 || isTodoTool(name)) return todoDetail(todos);
  }
  return fallback || 'Done';
}

/**
 * The order decides when a payload fits several shapes: shell output first, then text content, the
 * summary for the model, a diff and an error message, with lists and created lines last.
 */
function payloadDetail(payload: JsonRecord, args: JsonRecord | undefined): string | undefined {
  const finish = (body: string) => finishResultDetail(args, body);
  const shell = shellOutput(payload);
  // Blank streams without an exit code give an empty text, and the other fields get their turn.
  if (shell) return finish(shell);

  const { content, resultForModel, diffString, errorMessage, linesCreated } = payload;
  if (typeof content === 'string' && content) return finish(content);

  const { linesAdded, linesRemoved } = payload;
  const counted = typeof linesAdded === 'number' || typeof linesRemoved === 'number';
  // One number is enough to show both: `linesAdded: 3` alone gives ` (+3/-0)`.
  const counts = counted ? ` (+${asLines(linesAdded)}/-${asLines(linesRemoved)})` : '';
  if (typeof resultForModel === 'string' && !isBlank(resultForModel)) return finish(`${resultForModel}${counts}`);

  const path = () => firstText(payload, ['path']) ?? (args && firstText(args, ['path'])) ?? 'file';
  // The diff itself is not put into this text, just the path and the counts.
  if (!isBlank(diffString)) return `${path()}${counts}`;
  if (typeof errorMessage === 'string' && !isBlank(errorMessage)) return finish(errorMessage);

  if (Array.isArray(content)) {
    const text = content.map(contentItemText).filter(Boolean).join('\n');
    if (!isBlank(text)) return finish(text);
  }
  // An empty `entries` is still a list and wins over `files`.
  const rows = [payload.entries, payload.files].find(Array.isArray);
  if (rows) return finish(rows.map((row) => (typeof row === 'string' ? row : compactJson(row))).join('\n'));
  if (Array.isArray(payload.matches)) return finish(compactJson(payload.matches, 2));
  return typeof linesCreated === 'number' ? `${path()} · ${linesCreated} lines` : undefined;
}

const asLines = (value: unknown) => (typeof value === 'number' ? value : 0);

function shellOutput(payload: JsonRecord): string | undefined {
  const { stdout, stderr } = payload;
  if (typeof stdout !== 'string' && typeof stderr !== 'string') return undefined;
  // Found by type and not by truth, so that exit code 0 is kept.
  const code = [payload.exitCode, payload.exit_code].find((value) => typeof value === 'number');
  // Blank streams drop out before the join, so the `stderr` mark appears only between two texts.
  const body = [stdout, stderr].filter((text) => !isBlank(text)).join('\n--- stderr ---\n');
  return [code === undefined ? '' : `exit ${code}`, body].filter(Boolean).join('\n');
}

function contentItemText(item: unknown): string {
  if (typeof item === 'string') return item;
  if (!isObject(item)) return '';
  // The text may sit in `text`, one level deeper in `text.text`, or in `content`; the first string
  // wins, even an empty one.
  const text = [item.text, asRecord(item.text)?.text, item.content].find((value) => typeof value === 'string');
  return typeof text === 'string' ? text : '';
}

function finishResultDetail(args: JsonRecord | undefined, body: string): string {
  // Cut last, so that the command line counts toward the limit as well.
  return truncateDetail(formatToolTranscript((args && firstFilledText(args, ['command'])) ?? '', body));
}
