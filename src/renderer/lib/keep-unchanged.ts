import { isObject } from '../../common/json-record';

const idOf = (item: unknown, index: number) => (isObject(item) && 'id' in item ? item.id : index);

/** Of JSON. It allocates nothing: most of an answer's thousands of records end here. */
export function isEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    for (let index = 0; index < a.length; index++) if (!isEqual(a[index], b[index])) return false;
    return true;
  }
  if (!isObject(a) || !isObject(b)) return false;
  for (const name in a) if (!isEqual(a[name], b[name])) return false;
  for (const name in b) if (!(name in a)) return false;
  return true;
}

/**
 * A JSON answer in which all that equals the former one is the former's own object, so that memoized components skip
 * it. The records of a list are matched by their `id`.
 */
export function keepUnchanged<T>(held: unknown, next: T): T {
  if (isEqual(held, next)) return held as T;
  if (!isObject(held) || !isObject(next)) return next;
  if (Array.isArray(next)) {
    const heldById = new Map(Object.values(held).map((item, index) => [idOf(item, index), item]));
    return next.map((item, index) => keepUnchanged(heldById.get(idOf(item, index)), item)) as T;
  }
  return Object.fromEntries(Object.entries(next).map(([name, value]) => [name, keepUnchanged(held[name], value)])) as T;
}

/** For `useResource`: each answer keeps what is held and didn't change. */
export const keeping =
  <T>(ask: (key: string) => Promise<T>) =>
  async (key: string, held: T | null): Promise<T> =>
    keepUnchanged(held, await ask(key));
