import type { ServerContext } from './app';
import type { Database } from './database';

type Callback = () => void;

/** A transaction belongs to a connection, so code that runs without a server has them too. */
type Store = Pick<ServerContext, 'db'>;

/** The callbacks of each connection's open transaction. */
const transactions = new WeakMap<Database, { committed: Callback[]; rolledBack: Callback[] }>();

/** Stores everything that `work` writes, or nothing of it. Inside another transaction it is part of that one. */
export function transaction<T>({ db }: Store, work: () => T): T {
  if (transactions.has(db)) return work();
  const committed: Callback[] = [];
  const rolledBack: Callback[] = [];
  transactions.set(db, { committed, rolledBack });
  let result: T;
  try {
    result = db.transaction(work)();
  } catch (error) {
    for (const undo of rolledBack) undo();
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

/** Brings what is held in memory back in line when the open transaction rolls back. */
export const onRollback = ({ db }: Store, undo: Callback) => void transactions.get(db)?.rolledBack.push(undo);
