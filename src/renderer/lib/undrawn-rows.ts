/** What find in page and the lists of the window's screens share: who has rows whose words aren't known yet. */
import { createStore } from './store';

/** Reads rows until that moment, as `performance.now` counts, but a few in any case. Answers whether all are read. */
export type ReadRows = (until: number) => boolean;

/** So long the window may stand still; the next letter is handled between two of them. */
const SLICE_MS = 8;

const lists = new Set<ReadRows>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** The answer takes the list back. */
export function offerRows(readRows: ReadRows): () => void {
  lists.add(readRows);
  return () => void lists.delete(readRows);
}

/**
 * Has all lists read the words of their undrawn rows, a slice at a time. Where there is little to read that is done at
 * once, as the answer says; else `done` is called after it. A later call takes the place of one that isn't through.
 */
export function readUndrawnRows(done?: () => void): boolean {
  stopReadingRows();
  const until = performance.now() + SLICE_MS;
  const isDone = [...lists].every((readRows) => readRows(until));
  if (!isDone) timer = setTimeout(() => readUndrawnRows(done) && done?.());
  return isDone;
}

export function stopReadingRows(): void {
  clearTimeout(timer);
  timer = undefined;
}

/** Meanwhile a search has to do with the words that are known. */
export const isReadingRows = (): boolean => timer !== undefined;

/** Whether a text is searched: conversations load their older messages then. */
export const isSearching = createStore(false);

/** What is still coming and would be found: older messages for a search, the rest of a long text that is being drawn. */
export const onItsWay = createStore<ReadonlySet<object>>(new Set());

export function markOnItsWay(text: object, isComing: boolean): void {
  const held = onItsWay.get();
  if (held.has(text) === isComing) return;
  onItsWay.set(new Set(isComing ? [...held, text] : [...held].filter((other) => other !== text)));
}
