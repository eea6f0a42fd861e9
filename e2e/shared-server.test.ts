import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../test/free-port';
import { removeFolder } from '../test/remove-folder';

let folder: string;
let port: string;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-shared-'));
  port = String(await freePort());
});
afterEach(() => removeFolder(folder));

/** As the app's launcher does it. */
async function startServer(env = {}) {
  const child = spawn(process.execPath, [resolve(import.meta.dirname, '../dist/node/server.js')], {
    env: { ...process.env, NUVRA_SERVER_DATA: folder, NUVRA_SERVER_PORT: port, ...env },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  });
  const ended = once(child, 'exit');
  onTestFinished(async () => {
    child.kill();
    await ended;
  });
  let output = '';
  for (const stream of [child.stdout!, child.stderr!]) stream.on('data', (text) => (output += text));
  const url = await vi.waitUntil(() => /listening on (\S+)/.exec(output)?.[1]);
  return { child, url, said: () => output, ended };
}

test.each(['SIGTERM', 'SIGKILL'] as const)('an app gets its own server after %s of another app’s', async (signal) => {
  const first = await startServer({ PLOVE_WEB_URL: 'https://team.example.com' });
  const second = await startServer();
  // The first is where people sign in, the other one is for links.
  await vi.waitFor(() => expect(second.said()).toContain(`listening on ${first.url} as https://team.example.com\n`));
  first.child.kill(signal);
  // The launcher takes that for a reason to start the next one.
  expect(await second.ended).toEqual([1, null]);
  expect((await startServer()).url).toBe(first.url);
});

test('whoever reads the log of a database that turns out to be damaged learns what to do', async () => {
  const { child, ended } = await startServer();
  child.kill();
  await ended;
  const file = join(folder, 'server.db');
  const db = new Sqlite(file);
  const size = Number(db.pragma('page_size', { simple: true }));
  // The table with its indexes.
  const pages = db.prepare<[], number>("SELECT rootpage FROM sqlite_master WHERE tbl_name = 'people'").pluck().all();
  db.close();
  const bytes = readFileSync(file);
  for (const page of pages) bytes.fill(255, (page - 1) * size, page * size);
  writeFileSync(file, bytes);
  const { url, said } = await startServer();
  expect(await (await fetch(url)).text()).toContain('database is damaged');
  await vi.waitFor(() => expect(said()).toContain(`Put a backup in the place of ${folder} and start again.`));
});
