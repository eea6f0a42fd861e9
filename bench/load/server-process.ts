import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { fileURLToPath } from 'node:url';
import { freePort } from '../../test/free-port';

export interface Held {
  /** The longest time for which nobody else was served. */
  heldMs: number;
  /** The slowest statement of the store meanwhile. */
  slowest: { ms: number; sql: string };
  /** The share of the time in which the thread had work. */
  busy: number;
}

const path = (name: string) => fileURLToPath(new URL(name, import.meta.url));

function nextMessage<T>(child: ChildProcess, field: string): Promise<T> {
  return new Promise((done, fail) => {
    function end(message?: object): void {
      if (message && !(field in message) && !('failure' in message)) return;
      child.off('message', end).off('exit', fail);
      if (message && field in message) done(message as T);
      else fail(new Error(`The server has ended: ${JSON.stringify(message)}`));
    }
    child.on('message', end).once('exit', fail);
  });
}

export type ServerProcess = Awaited<ReturnType<typeof startServerProcess>>;

/** The built server in a process of its own, as a company runs it. */
export async function startServerProcess(dataDir: string) {
  const child = fork(path('../../dist/node/server.js'), {
    execArgv: ['--import', path('./held-thread.mjs')],
    env: { ...process.env, NUVRA_SERVER_DATA: dataDir, NUVRA_SERVER_PORT: String(await freePort()) },
  });
  const { address: url } = await nextMessage<{ address: string }>(child, 'address');
  // The address is known before there is anybody at it, and what arrives until then waits.
  await fetch(url, { method: 'HEAD', redirect: 'manual' });
  return {
    url,
    pid: child.pid!,
    /** How the thread was held since the last call. */
    held(): Promise<Held> {
      child.send('held');
      return nextMessage<Held>(child, 'heldMs');
    },
    async stop() {
      const gone = once(child, 'exit');
      child.kill();
      await gone;
    },
  };
}
