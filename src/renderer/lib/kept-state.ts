import { createStore, type WatchedStore } from './store';

const kinds = new Set<Map<string, unknown>>();

/** State by id that outlasts its component: what was begun in it is still there after a look at another page. */
export function createKeptState<T>(first: T): (id: string) => WatchedStore<T> {
  const stores = new Map<string, WatchedStore<T>>();
  kinds.add(stores);
  return (id) => {
    const store = stores.get(id) ?? createStore(first);
    stores.set(id, store);
    return store;
  };
}

/** For another person at the same computer: nobody sees what the one before has begun. */
export function clearKeptState(): void {
  for (const stores of kinds) stores.clear();
}
