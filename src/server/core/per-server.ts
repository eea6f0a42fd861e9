import type { Workshop } from './app';

/** What a family keeps in memory while a server runs, made on first use. Two servers in one process stay apart. */
export function perServer<T>(make: (shop: Workshop) => T): (shop: Workshop) => T {
  const kept = new WeakMap<Workshop, { state: T }>();
  return (shop) => {
    let entry = kept.get(shop);
    if (!entry) {
      entry = { state: make(shop) };
      kept.set(shop, entry);
    }
    return entry.state;
  };
}
