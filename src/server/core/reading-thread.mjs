// Plain JavaScript, because a worker thread gets no TypeScript loader when the server runs from its sources.
import { hash } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import Sqlite from 'better-sqlite3';

const db = new Sqlite(workerData, { readonly: true });
db.pragma('busy_timeout = 4000');
db.pragma('cache_size = -64000');
/** Tells two texts apart, so that nobody has to compare long ones on the server's own thread. */
db.function('digest', { deterministic: true }, (text) => hash('sha1', text, 'base64url'));

/** Writes no data: only a connection that could may bring the log into the file. */
let checkpoints;

function checkpoint() {
  checkpoints ??= new Sqlite(workerData);
  return checkpoints.pragma('wal_checkpoint(PASSIVE)');
}

parentPort.on('message', ({ id, sql, needs, values, isCheckpoint }) => {
  if (!id) {
    db.close();
    checkpoints?.close();
    parentPort.close();
    return;
  }
  try {
    if (needs) db.exec(needs);
    const rows = isCheckpoint ? checkpoint() : db.prepare(sql).all(...values);
    // Megabytes are handed over, and not copied.
    const bytes = rows.length === 1 ? Object.values(rows[0]).filter((value) => value instanceof Uint8Array) : [];
    parentPort.postMessage(
      { id, rows },
      bytes.flatMap(({ buffer, byteLength }) => (byteLength === buffer.byteLength ? buffer : [])),
    );
  } catch (error) {
    parentPort.postMessage({ id, error: `${error.message} in ${sql ?? 'a checkpoint'}` });
  }
});
