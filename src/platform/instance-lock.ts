import { createHash } from 'node:crypto';
import { accessSync, chmodSync, constants, lstatSync, mkdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { parseJson } from '../common/json-record';

/** How long a second start waits for one that is just coming up or going down. */
const WAIT_MS = 12_000;
const RETRY_MS = 100;
/** Longer addresses of local sockets are cut off by the system. */
const MAX_ADDRESS_BYTES = 100;

/** What an instance from before 2027 has to be told, since it sees no newer version by itself. */
const NEW_VERSION = '--new-version';

type OnHandover = (argv: string[]) => void;

export interface InstanceLock {
  /** From now on further starts wait until this process has ended. */
  stopListening(): void;
  release(): void;
}

/** Where the instance that owns a folder listens. Only its user can reach it. */
function socketAddress(folder: string): string {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\nuvra-${name}`;
  const address = join(folder, 'instance.sock');
  if (Buffer.byteLength(address) <= MAX_ADDRESS_BYTES) return address;
  const short = join(tmpdir(), `nuvra-${name}`);
  mkdirSync(short, { recursive: true, mode: 0o700 });
  const { uid, mode } = lstatSync(short);
  if (uid !== process.getuid?.() || mode & 0o077) throw new Error(`${short} belongs to somebody else.`);
  return join(short, 'instance.sock');
}

/**
 * The system itself keeps this lock on a file and takes it back when the process ends, however it ends. So nothing is
 * left behind that would have to be recognised as stale, and of two starts at once exactly one gets it.
 */
function lockFolder(folder: string): { release(): void } | null {
  const database = new Database(join(folder, 'instance.lock'), { timeout: 0 });
  try {
    database.exec('BEGIN EXCLUSIVE');
    return { release: () => database.close() };
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return null;
    throw error;
  }
}

function commandLine(text: string): string[] | null {
  const argv = parseJson(text);
  return Array.isArray(argv) ? argv.map(String).filter((argument) => argument !== NEW_VERSION) : null;
}

function listen(address: string, onHandover: OnHandover): Promise<Server> {
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer((socket) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('error', () => {});
    socket.on('data', (chunk) => {
      text += chunk;
      if (!text.endsWith('\n')) return;
      const argv = commandLine(text);
      socket.end(argv ? 'taken' : '');
      if (argv) onHandover(argv);
    });
  });
  return new Promise((done, fail) => {
    server.once('error', fail);
    server.listen(address, () => {
      if (process.platform !== 'win32') chmodSync(address, 0o600);
      server.unref();
      done(server);
    });
  });
}

/**
 * Gives the command line to the instance that holds the lock. One from before 2027 asks its person whether to restart:
 * then it says so, and the connection ends with it.
 */
function handOver(address: string, argv: string[]): Promise<'' | 'taken' | 'takenrestart'> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(`${JSON.stringify([...argv, NEW_VERSION])}\n`));
    let answer = '';
    socket.setEncoding('utf8');
    socket.setTimeout(RETRY_MS * 20, () => answer || socket.destroy());
    socket.on('data', (chunk) => {
      answer += chunk;
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(answer as '' | 'taken' | 'takenrestart'));
  });
}

/** Makes this process the one that owns the folder, or gives its command line to the one that does: then null. */
export async function lockInstance(
  folder: string,
  argv: string[],
  onHandover: OnHandover,
): Promise<InstanceLock | null> {
  try {
    // Beside the sign-in it will hold what was said in private rooms.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch {
    throw new Error(`Nuvra keeps its files in ${folder}, where it may not write.`);
  }
  const address = socketAddress(folder);
  const deadline = Date.now() + WAIT_MS;
  for (;;) {
    const lock = lockFolder(folder);
    if (lock) {
      const server = await listen(address, onHandover);
      return {
        stopListening: () => void server.close(),
        release() {
          server.close();
          lock.release();
        },
      };
    }
    const answer = await handOver(address, argv);
    if (answer === 'taken') return null;
    if (!answer && Date.now() > deadline) throw new Error('Another Nuvra is running but does not answer.');
    await sleep(RETRY_MS);
  }
}
