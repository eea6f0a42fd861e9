import type { JsonRecord } from '../../../common/json-record';
import type { EditReport } from '../edits/told-edit';
import { asRecord, asText } from '../events/json';

const textIn = (record: JsonRecord, keys: string[]) =>
  keys.map((key) => record[key]).find((value) => typeof value === 'string');

/** What Claude Code tells about an edit beside its result: the old text, and in one way or another the new one. */
export function claudeEdit(value: unknown): EditReport | undefined {
  const result = asRecord(value);
  const names = ['originalFile', 'originalFileContents', 'original_file'];
  if (!result || !names.some((name) => name in result)) return undefined;
  const before = (textIn(result, names) as string | undefined) ?? null;
  const whole = textIn(result, ['content', 'updated_file']) as string | undefined;
  const after = whole ?? replaced(before ?? '', result);
  return { before, after };
}

function replaced(before: string, result: JsonRecord): string {
  const edits = Array.isArray(result.edits) ? result.edits : [result];
  return edits.reduce((text: string, edit: JsonRecord) => {
    const old = asText(edit.oldString ?? edit.old_string);
    const now = asText(edit.newString ?? edit.new_string);
    const isAll = (result.replaceAll ?? edit.replace_all) === true;
    // A function, since a text could hold signs that mean something to "replace".
    return isAll ? text.replaceAll(old, () => now) : text.replace(old, () => now);
  }, before);
}
