import type { Workshop } from '../core/app';
import { perServer } from '../core/per-server';

const held = perServer<(() => void)[]>(() => []);

/** Keeps everything that `work` writes, or nothing of it. What it tells people goes out once it is kept. */
export function keepTogether<T>(shop: Workshop, work: () => T): T {
  if (shop.db.inTransaction) return work();
  const told = held(shop);
  told.length = 0;
  const result = shop.db.transaction(work)();
  for (const tell of told.splice(0)) tell();
  return result;
}

/** Tells people something as soon as it is true for good. */
export function onceKept(shop: Workshop, tell: () => void): void {
  if (shop.db.inTransaction) held(shop).push(tell);
  else tell();
}
