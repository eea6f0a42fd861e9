import type { Workshop } from '../core/app';
import { perServer } from '../core/per-server';

/** What waits until the current work is kept; null while none is under way. */
const waiting = perServer<{ told: (() => void)[] | null }>(() => ({ told: null }));

/** Keeps everything that `work` writes, or nothing of it. What it tells people goes out once it is kept. */
export function keepTogether<T>(shop: Workshop, work: () => T): T {
  const state = waiting(shop);
  if (state.told) return work();
  const told: (() => void)[] = [];
  state.told = told;
  let result: T;
  try {
    result = shop.db.transaction(work)();
  } finally {
    state.told = null;
  }
  for (const tell of told) tell();
  return result;
}

/** Tells people something as soon as it is true for good. */
export function onceKept(shop: Workshop, tell: () => void): void {
  const { told } = waiting(shop);
  if (told) told.push(tell);
  // Somebody else's transaction is over with this turn of the loop.
  else if (shop.db.inTransaction) queueMicrotask(tell);
  else tell();
}
