import { isObject } from '../../../common/json-record';
import { asText, compactJson, firstFilledText } from './json';

/** Texts that carry nothing. */
const EMPTY_UNKNOWN = new Set(['', '[object Object]', 'undefined', 'null']);
const MAX_DEPTH = 4;
const MAX_JSON = 800;
const TELLING_KEYS = [
  'message',
  'error',
  'detail',
  'description',
  'reason',
  'result',
  'stderr',
  'stdout',
  'text',
  'content',
] as const;

function isEmptyUnknown(text: string): boolean {
  return EMPTY_UNKNOWN.has(text.trim());
}

/** The text for people in a value of any shape, found under the keys that usually hold it. */
export function stringifyUnknown(value: unknown, fallback = '', depth = 0): string {
  if (value === undefined || value === null || depth > MAX_DEPTH) return fallback;
  if (typeof value === 'string') return isEmptyUnknown(value) ? fallback : value;
  if (!isObject(value)) return asText(value);
  if (Array.isArray(value)) {
    const texts = value.map((item) => stringifyUnknown(item, '', depth + 1)).filter((text) => !isEmptyUnknown(text));
    return texts.length > 0 ? texts.join('\n') : fallback;
  }
  for (const key of TELLING_KEYS) {
    if (!Object.hasOwn(value, key)) continue;
    const text = stringifyUnknown(value[key], '', depth + 1);
    if (!isEmptyUnknown(text)) return text;
  }
  const json = compactJson(value);
  if (json === '{}' || isEmptyUnknown(json)) return fallback;
  return json.length > MAX_JSON ? `${json.slice(0, MAX_JSON)}…` : json;
}

/** The first value that has a text for people. */
export function firstTelling(values: unknown[], fallback: string): string {
  for (const value of values) {
    const text = stringifyUnknown(value);
    if (text) return text;
  }
  return fallback;
}

export function errorText(value: unknown): string {
  if (typeof value === 'string') return value.trim();
  return isObject(value) ? (firstFilledText(value, ['message', 'reason', 'error', 'stderr']) ?? '') : '';
}
