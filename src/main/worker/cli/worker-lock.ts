/**
 * One worker for each home folder. The lock is a socket that answers its process id: unlike a file with that id it
 * can't outlive its process, nor be taken for another one after a reboot or in a new container.
 */
import { once } from 'node:events';
import { mkdirSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { getConfigDir } from '../config-dir';

const socketPath = () => join(getConfigDir(), 'worker.sock');

/** The process id of the running worker, or null. */
export function runningWorker(): Promise<string | null> {
  return new Promise((resolve) => {
    const socket = connect(socketPath());
    socket.once('data', (pid) => resolve(String(pid)));
    socket.once('error', () => {});
    socket.once('close', () => resolve(null));
    // It took the connection, so it lives, though it may be suspended.
    socket.setTimeout(5000, () => {
      resolve('unknown');
      socket.destroy();
    });
  });
}

export async function requireNoWorker(): Promise<void> {
  const pid = await runningWorker();
  if (pid) throw new Error(`A worker is already running on this machine (process ${pid}).`);
}

/** Holds the lock until this process ends. */
export async function takeWorkerLock(): Promise<void> {
  mkdirSync(getConfigDir(), { recursive: true, mode: 0o700 });
  const listen = () => {
    const server = createServer((socket) => socket.on('error', () => {}).end(String(process.pid)));
    return once(server.listen(socketPath()).unref(), 'listening');
  };
  await listen().catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error;
    await requireNoWorker();
    rmSync(socketPath(), { force: true });
    await listen();
  });
}
