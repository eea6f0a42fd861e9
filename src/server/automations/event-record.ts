import { isDeepStrictEqual } from 'node:util';
import type { EventFilter, FilterCondition } from '../../common/automations';

/** What an outside service said. Strangers write it, so it is only ever data. */
export type Payload = Record<string, unknown>;

/** Filters, keys and texts all read an event this way: its members at the top, and all of it again under `payload`. */
function valueAt(payload: Payload | null, path: string): unknown {
  let value: unknown = payload && { payload, ...payload };
  for (const name of path.split('.')) {
    const isThere = typeof value === 'object' && value !== null && Object.hasOwn(value, name);
    value = isThere ? (value as Payload)[name] : undefined;
  }
  return value;
}

function holds(payload: Payload, { path, equals, contains, exists }: FilterCondition): boolean {
  const value = valueAt(payload, path);
  if (equals !== undefined) return isDeepStrictEqual(value ?? null, equals);
  if (contains === undefined) return (value !== undefined) === (exists ?? true);
  if (Array.isArray(value)) return value.some((element) => isDeepStrictEqual(element, contains));
  return typeof value === 'string' && value.includes(textOf(contains));
}

export const passesFilter = (payload: Payload, { all = [], any = [] }: EventFilter): boolean =>
  all.every((each) => holds(payload, each)) && (any.length === 0 || any.some((each) => holds(payload, each)));

function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).join(', ');
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '');
}

export const PLACEHOLDER = /\{\{\s*(?:event\.)?([\w.-]+)\s*\}\}/g;

/** In one pass, so that what is filled in is never read as a placeholder. */
export const fillTemplate = (template: string, payload: Payload | null, write = (text: string) => text): string =>
  template.replace(PLACEHOLDER, (_, path: string) => write(textOf(valueAt(payload, path))));

/** A text that shows in Markdown as it stands. A plain address stays one. */
export const asMarkdownText = (text: string): string =>
  /^https?:\/\/[^\s()<>[\]`]+$/.test(text) ? text : text.replace(/[\\`*_[\]<>#|~@]/g, '\\$&');
