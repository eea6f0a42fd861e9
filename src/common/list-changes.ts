/** Stands beside the tag of the list that a page holds, in "If-None-Match", which every server and proxy lets through. */
export const LIST_CHANGES = 'changes';

/** Turns the list that the page holds into the present one. Places count in that one. */
export interface ListChanges<T = unknown> {
  gone: string[];
  moved: [at: number, id: string][];
  changed: [at: number, record: T][];
}

/** Records that haven't changed stay the very same objects. */
export function applyChanges<T extends { id: string }>(held: T[], { gone, moved, changed }: ListChanges<T>): T[] {
  const byId = new Map(held.map((record) => [record.id, record]));
  const placed = new Map<number, T>(changed);
  for (const [at, id] of moved) placed.set(at, byId.get(id)!);
  const elsewhere = new Set([...gone, ...[...placed.values()].map(({ id }) => id)]);
  const rest = held.filter(({ id }) => !elsewhere.has(id));
  const list: T[] = [];
  for (const record of rest) {
    for (let next = placed.get(list.length); next; next = placed.get(list.length)) list.push(next);
    list.push(record);
  }
  for (let next = placed.get(list.length); next; next = placed.get(list.length)) list.push(next);
  return list;
}
