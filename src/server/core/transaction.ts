import type { ServerContext } from './app';
import type { Database } from './database';

type Callback = () => void;

/** A transaction belongs to a connection, so code that runs without a server has them too. */
type Store = Pick<ServerContext, 'db'>;

/** The callbacks of each connection's open transaction. */
const transactions = new WeakMap<Database, { committed: Callback[]; rolledBack: Callback[] }>();

/**
 * Stores everything that `work` writes, or nothing of it: then `undo` brings what is held in memory back in line. Inside
 * another transaction it is part of that one.
 */
export function transaction<T>({ db }: Store, work: () => T, undo?: Callback): T {
  const outer = transactions.get(db);
  if (outer) {
    if (undo) outer.rolledBack.push(undo);
    return work();
  }
  const committed: Callback[] = [];
  const rolledBack = undo ? [undo] : [];
  transactions.set(db, { committed, rolledBack });
  let result: T;
  try {
    // A thread that reads during a commit takes the write lock for a moment. SQLite waits for that only at the start of a
    // transaction: later, after a read, it fails at once.
    result = db.transaction(work).immediate();
  } catch (error) {
    for (const callback of rolledBack) callback();
    throw error;
  } finally {
    transactions.delete(db);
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
export function afterCommit({ db }: Store, callback: Callback): void {
  const open = transactions.get(db);
  if (open) open.committed.push(callback);
  // A bare transaction of the database is over with this turn of the loop.
  else if (db.inTransaction) queueMicrotask(callback);
  else callback();
}
