import type { ServerContext } from './app';
import { perServer } from './per-server';

type Callback = () => void;

/** The callbacks of the open transaction; null while there is none. */
const current = perServer<{ open: { committed: Callback[]; rolledBack: Callback[] } | null }>(() => ({ open: null }));

/** Stores everything that `work` writes, or nothing of it. Inside another transaction it is part of that one. */
export function transaction<T>(ctx: ServerContext, work: () => T): T {
  const state = current(ctx);
  if (state.open) return work();
  const committed: Callback[] = [];
  const rolledBack: Callback[] = [];
  state.open = { committed, rolledBack };
  let result: T;
  try {
    result = ctx.db.transaction(work)();
  } catch (error) {
    for (const undo of rolledBack) undo();
    throw error;
  } finally {
    state.open = null;
  }
  for (const callback of committed) {
    try {
      callback();
    } catch (error) {
      // The commit stands, so the other callbacks must still run.
      console.error('[server]', error);
    }
  }
  return result;
}

/** Runs once the open transaction has committed, so that nobody is sent what a rollback takes back. */
export function afterCommit(ctx: ServerContext, callback: Callback): void {
  const { open } = current(ctx);
  if (open) open.committed.push(callback);
  // A bare transaction of the database is over with this turn of the loop.
  else if (ctx.db.inTransaction) queueMicrotask(callback);
  else callback();
}

/** Brings what is held in memory back in line when the open transaction rolls back. */
export const onRollback = (ctx: ServerContext, undo: Callback) => void current(ctx).open?.rolledBack.push(undo);
