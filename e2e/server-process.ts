import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join, resolve } from 'node:path';
import { vi } from 'vitest';
import { createWorker, type WorkerHandle } from '../src/main/worker/worker';
import { createPerson } from '../src/server/accounts/people';
import { issueToken } from '../src/server/accounts/tokens';
import { openDatabase } from '../src/server/core/database';
import { freePort } from '../test/free-port';

const PROGRAM = resolve(import.meta.dirname, '..', 'dist', 'node', 'server.js');

export type ServerProcess = Awaited<ReturnType<typeof startServerProcess>>;

/**
 * The built server in a process that can be killed, with one account and a machine of it in this process. That and its
 * agents' tools reach the server over `line`, if there is one.
 */
export async function startServerProcess(dataDir: string, line?: { url: string; leadTo(url: string): void }) {
  let child: ChildProcess;
  function start(port: string): Promise<string> {
    child = spawn(process.execPath, [PROGRAM], {
      env: {
        ...process.env,
        NUVRA_SERVER_DATA: dataDir,
        NUVRA_SERVER_PORT: port,
        ...(line && { PLOVE_SERVER_URL: line.url }),
      },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let output = '';
    child.stdout!.on('data', (chunk) => {
      output += chunk;
    });
    return vi.waitUntil(() => /listening on (\S+)/.exec(output)?.[1], { timeout: 100_000, interval: 10 });
  }

  // Its usual port is contested whenever it is down.
  const url = await start(String(await freePort()));
  line?.leadTo(url);
  const db = openDatabase(join(dataDir, 'server.db'));
  const { id, email } = createPerson(db, { email: 'owner@example.com', name: 'Owner', password: 'none' })!;
  const token = issueToken(db, id);
  db.close();

  const quiet = () => {};
  const worker: WorkerHandle = createWorker({
    serverUrl: line?.url ?? url,
    token,
    email,
    client: 'desktop',
    pickFolder: async () => null,
    log: { info: quiet, detail: quiet, success: quiet, warn: quiet, error: quiet },
  });
  await vi.waitUntil(() => worker.status().state === 'connected', { timeout: 100_000 });

  return {
    url,
    token,
    worker,
    async call(method: string, path: string, body?: object) {
      const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
      const answer = await fetch(`${url}/api${path}`, { method, headers, body: body && JSON.stringify(body) });
      return answer.json();
    },
    async kill() {
      const gone = once(child, 'exit');
      child.kill('SIGKILL');
      await gone;
    },
    /** At the address that it had. Left to itself, the worker would wait for seconds before it comes back. */
    async startAgain() {
      const again = await start(new URL(url).port);
      worker.wake();
      return again;
    },
    stop() {
      worker.stop();
      child.kill('SIGKILL');
    },
  };
}
