// Plain JavaScript, because a worker thread gets no TypeScript loader when the server runs from its sources.
import { hash } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import Sqlite from 'better-sqlite3';

const db = new Sqlite(workerData, { readonly: true });
db.pragma('busy_timeout = 4000');
db.pragma('cache_size = -64000');
/** Tells two texts apart, so that nobody has to compare long ones on the server's own thread. */
const digest = (text) => hash('sha1', text, 'base64url');
db.function('digest', { deterministic: true }, digest);

/** Writes no data: only a connection that could may bring the log into the file. */
let checkpoints;

function checkpoint() {
  checkpoints ??= new Sqlite(workerData);
  return checkpoints.pragma('wal_checkpoint(PASSIVE)');
}

/** Those of the records of a list. As texts of their own they would each have to be made first. */
function digestsIn({ body, sizes }, start) {
  let next = start;
  const digests = sizes.split(',').map((size) => {
    const from = next;
    next += Number(size) + 1;
    return digest(body.subarray(from, next - 1));
  });
  return digests.join();
}

parentPort.on('message', ({ id, sql, needs, values, isCheckpoint, listStart }) => {
  if (!id) {
    db.close();
    checkpoints?.close();
    parentPort.close();
    return;
  }
  try {
    if (needs) db.exec(needs);
    const rows = isCheckpoint ? checkpoint() : db.prepare(sql).all(...values);
    if (listStart && rows[0].body) rows[0].digests = digestsIn(rows[0], listStart);
    // Megabytes are handed over, and not copied.
    const bytes = rows.length === 1 ? Object.values(rows[0]).filter((value) => value instanceof Uint8Array) : [];
    parentPort.postMessage(
      { id, rows },
      bytes.flatMap(({ buffer, byteLength }) => (byteLength === buffer.byteLength ? buffer : [])),
    );
  } catch (error) {
    const { message, code } = error;
    parentPort.postMessage({ id, error: `${message} in ${sql ?? 'a checkpoint'}`, code });
  }
});
