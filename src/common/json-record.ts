export type JsonRecord = Record<string, unknown>;

/** An object, lists included. */
export const isObject = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null;

/** An object that is no list. */
export const isRecord = (value: unknown): value is JsonRecord => isObject(value) && !Array.isArray(value);

/** Null for what is no JSON. */
export function parseJson<T = unknown>(text: string | null | undefined): T | null {
  try {
    return JSON.parse(text ?? '');
  } catch {
    return null;
  }
}
