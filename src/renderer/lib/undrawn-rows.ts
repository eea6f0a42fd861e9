/** What find in page and the lists of the window's screens share: who has rows whose words aren't known yet. */

/** Reads rows until that moment, as `performance.now` counts, but a few in any case. Answers whether all are read. */
export type ReadRows = (until: number) => boolean;

/** So long the window may stand still; the next letter is handled between two of them. */
const SLICE_MS = 8;

const lists = new Set<ReadRows>();
let timer: ReturnType<typeof setTimeout>;

/** The answer takes the list back. */
export function offerRows(readRows: ReadRows): () => void {
  lists.add(readRows);
  return () => void lists.delete(readRows);
}

/**
 * Has all lists read the words of their undrawn rows, a slice at a time, and then calls `done`: at once where there is
 * little to read, as the answer says. A later call takes the place of one that isn't through.
 */
export function readUndrawnRows(done: () => void): boolean {
  clearTimeout(timer);
  const until = performance.now() + SLICE_MS;
  const isDone = [...lists].every((readRows) => readRows(until));
  if (isDone) done();
  else timer = setTimeout(() => readUndrawnRows(done));
  return isDone;
}

export const stopReadingRows = (): void => clearTimeout(timer);
