const isObject = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;
const idOf = (item: unknown, index: number) => (isObject(item) && 'id' in item ? item.id : index);

function keepItems(held: unknown[], next: unknown[]): unknown[] {
  const heldById = new Map(held.map((item, index) => [idOf(item, index), item]));
  const kept = next.map((item, index) => keepUnchanged(heldById.get(idOf(item, index)), item));
  return kept.length === held.length && kept.every((item, index) => item === held[index]) ? held : kept;
}

function keepFields(held: Record<string, unknown>, next: Record<string, unknown>): Record<string, unknown> {
  const kept = { ...next };
  let isSame = Object.keys(held).length === Object.keys(next).length;
  for (const name in next) {
    kept[name] = keepUnchanged(held[name], next[name]);
    isSame &&= kept[name] === held[name];
  }
  return isSame ? held : kept;
}

/**
 * A JSON answer in which all that equals the former one is the former's own object, so that memoized components skip
 * it. The records of a list are matched by their `id`.
 */
export function keepUnchanged<T>(held: unknown, next: T): T {
  if (held === next || !isObject(held) || !isObject(next)) return next;
  if (Array.isArray(held) !== Array.isArray(next)) return next;
  return (Array.isArray(held) && Array.isArray(next) ? keepItems(held, next) : keepFields(held, next)) as T;
}
