import type { ServerContext } from './app';

/** What a feature keeps in memory while a server runs, made on first use. Two servers in one process stay apart. */
export function perServer<T>(make: (ctx: ServerContext) => T): (ctx: ServerContext) => T {
  const kept = new WeakMap<ServerContext, { state: T }>();
  return (ctx) => {
    let entry = kept.get(ctx);
    if (!entry) {
      entry = { state: make(ctx) };
      kept.set(ctx, entry);
    }
    return entry.state;
  };
}
