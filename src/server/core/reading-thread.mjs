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

/**
 * Rows of an id and a JSON text as one text, between the two ends. SQLite would copy the whole again and again while it
 * grows, into memory that the system has to find first.
 */
function listed(rows, [opening, closing]) {
  const sizes = rows.map(([, json]) => Buffer.byteLength(json));
  const around = opening.length + Math.max(rows.length - 1, 0) + closing.length;
  const body = Buffer.allocUnsafeSlow(sizes.reduce((sum, size) => sum + size, around));
  let end = body.write(opening);
  for (const [index, [, json]] of rows.entries()) {
    if (index > 0) end += body.write(',', end);
    end += body.write(json, end);
  }
  body.write(closing, end);
  // Thousands of small texts would take longer to hand over.
  return {
    body,
    ids: rows.map(([id]) => id).join(),
    sizes: sizes.join(),
    digests: rows.map(([, json]) => digest(json)).join(),
  };
}

const read = (statement, values, ends) =>
  ends ? [listed(statement.raw().all(...values), ends)] : statement.all(...values);

parentPort.on('message', ({ id, sql, needs, values, isCheckpoint, ends }) => {
  if (!id) {
    db.close();
    checkpoints?.close();
    parentPort.close();
    return;
  }
  try {
    if (needs) db.exec(needs);
    const rows = isCheckpoint ? checkpoint() : read(db.prepare(sql), values, ends);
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
