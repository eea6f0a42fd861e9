/**
 * Reading what the agent tools print or keep in files: any value may sit where a text or a record is expected, so every
 * reader here answers with something usable and none throws.
 */

import { readFileSync } from 'node:fs';
import { isObject, isRecord, type JsonRecord, parseJson } from '../../../common/json-record';

/** The value when it is an object and no list. */
export function asRecord(value: unknown): JsonRecord | undefined {
  return isRecord(value) ? value : undefined;
}

/** The record that a JSON text holds. */
export const parseRecord = (text: string | null): JsonRecord | undefined => asRecord(parseJson(text));

/** A file's text, or nothing where it can't be read. */
export function readText(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return null;
  }
}

/** The value as text: nothing for an absent one, JSON for an object. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? compactJson(value) : String(value);
}

/** JSON without spaces; nothing for a value that nests too deeply to be written. */
export function compactJson(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? '';
  } catch {
    return '';
  }
}

export function isBlank(value: unknown): boolean {
  return typeof value !== 'string' || value.trim() === '';
}

/** The value of the first key that is present and not null. */
export const firstPresent = (record: JsonRecord, keys: readonly string[]): unknown =>
  keys.map((key) => record[key]).find((value) => value !== undefined && value !== null);

const textsOf = (record: JsonRecord, keys: readonly string[]): string[] =>
  keys.map((key) => record[key]).filter((value) => typeof value === 'string');

/** The first of the keys' values that is a text with more than white space, trimmed. */
export const firstFilledText = (record: JsonRecord, keys: readonly string[]): string | undefined =>
  textsOf(record, keys)
    .find((text) => text.trim())
    ?.trim();

/** The first of the keys' values that is a text and not empty, as it is. */
export const firstText = (record: JsonRecord, keys: readonly string[]): string | undefined =>
  textsOf(record, keys).find(Boolean);

/** The words of a message, without its thoughts and calls. */
export function messageText(message: unknown): string {
  const content = asRecord(message)?.content;
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((part: unknown) => {
      if (!isObject(part) || Object.hasOwn(part, 'thinking')) return '';
      const type = asText(part.type);
      return !type || type === 'text' || type === 'output_text' ? asText(part.text) : '';
    })
    .join('');
}

const PATH_KEYS = ['path', 'filePath', 'file_path', 'target_file', 'targetFile'];

/** The file or folder that a call or its result names. */
export function toolPath(source: unknown): string | undefined {
  return isObject(source) ? firstFilledText(source, PATH_KEYS) : undefined;
}

/** A count as the tools report it: a number, or a text that reads as one; anything else and less than 0 counts 0. */
export function asCount(value: unknown): number {
  const count = typeof value === 'string' ? Number(value) : value;
  return typeof count === 'number' && Number.isFinite(count) && count > 0 ? count : 0;
}

/** The tool's name as it is compared: Cursor ends its names with "ToolCall". */
export function bareToolName(name: string): string {
  return name.replace(/toolcall$/i, '').toLowerCase();
}
