import type { Workshop } from './app';
import { perServer } from './per-server';

type Step = () => void;

/** What waits until the current work is kept or lost; null while none is under way. */
const waiting = perServer<{ work: { told: Step[]; undone: Step[] } | null }>(() => ({ work: null }));

/** Keeps everything that `work` writes, or nothing of it. What it tells people goes out once it is kept. */
export function keepTogether<T>(shop: Workshop, work: () => T): T {
  const state = waiting(shop);
  if (state.work) return work();
  const told: Step[] = [];
  const undone: Step[] = [];
  state.work = { told, undone };
  let result: T;
  try {
    result = shop.db.transaction(work)();
  } catch (error) {
    for (const undo of undone) undo();
    throw error;
  } finally {
    state.work = null;
  }
  for (const tell of told) {
    try {
      tell();
    } catch (error) {
      // It is kept all the same, and the others must hear of it.
      console.error('[server]', error);
    }
  }
  return result;
}

/** Tells people something as soon as it is true for good. */
export function onceKept(shop: Workshop, tell: Step): void {
  const { work } = waiting(shop);
  if (work) work.told.push(tell);
  // Somebody else's transaction is over with this turn of the loop.
  else if (shop.db.inTransaction) queueMicrotask(tell);
  else tell();
}

/** Brings what is held in memory back in line when the current work can't be kept. */
export const ifLost = (shop: Workshop, undo: Step) => void waiting(shop).work?.undone.push(undo);
