import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../test/free-port';
import { removeFolder } from '../test/remove-folder';

test.each(['SIGTERM', 'SIGKILL'] as const)('an app gets its own server after %s of another app’s', async (signal) => {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-shared-'));
  onTestFinished(() => removeFolder(folder));
  const port = String(await freePort());
  /** As the app's launcher does it. */
  async function startServer(env = {}) {
    const child = spawn(process.execPath, [resolve(import.meta.dirname, '../dist/node/server.js')], {
      env: { ...process.env, NUVRA_SERVER_DATA: folder, NUVRA_SERVER_PORT: port, ...env },
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    });
    onTestFinished(() => void child.kill());
    let output = '';
    child.stdout!.on('data', (text) => (output += text));
    const url = await vi.waitUntil(() => /listening on (\S+)/.exec(output)?.[1]);
    return { child, url, said: () => output, ended: once(child, 'exit') };
  }
  const first = await startServer({ PLOVE_WEB_URL: 'https://team.example.com' });
  const second = await startServer();
  // The first is where people sign in, the other one is for links.
  await vi.waitFor(() => expect(second.said()).toContain(`listening on ${first.url} as https://team.example.com\n`));
  first.child.kill(signal);
  // The launcher takes that for a reason to start the next one.
  expect(await second.ended).toEqual([1, null]);
  expect((await startServer()).url).toBe(first.url);
});
