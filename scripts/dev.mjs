// Starts the app for working on it: what changes is built again, and the server restarts with its new code.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { ensurePackages, ensureVersion, partNames, unchangedVersion } from './build.mjs';
import { startServer } from './launch.mjs';
import { root, run, say, stop } from './setup.mjs';

/** File times are polled, since watchers lose files that an editor or git replaces. */
const POLL_MS = 400;

/** The server there is that of the newest version, and keeps later builds from clearing it away. */
const dist = join(root, 'dist');

process.env.NUVRA_DEV = '1';

await ensurePackages();
await ensureVersion();
let seen = partNames();
let built = seen;

const namedServer = process.env.PLOVE_SERVER_URL?.trim();
let server = namedServer ? null : startServer(dist);
await server?.ready.catch((error) => stop(error.message));
const serverUrl = namedServer || (await server.address).url;
say(`The server answers at ${serverUrl}.`);

const app = spawn(process.execPath, [...process.execArgv, 'scripts/start.mjs', ...process.argv.slice(2)], {
  cwd: root,
  // Not as PLOVE_SERVER_URL, which the menu entry would keep after this server is gone.
  env: { ...process.env, NUVRA_DEV_SERVER: serverUrl },
  stdio: 'inherit',
});
const quit = () => app.kill('SIGTERM');
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);
app.on('exit', async (code) => {
  await server?.stop();
  process.exit(code ?? 0);
});

async function rebuild() {
  // In a process of its own, because a failed build ends the one that it runs in.
  const { code } = await run(process.execPath, ['scripts/build.mjs'], { show: true });
  if (code !== 0) return;
  const isNew = (part) => seen[part] !== built[part];
  if (isNew('pages')) say('New pages: Ctrl+R shows them.');
  if (isNew('node') && server) {
    await server.stop();
    server = startServer(dist);
    server.ready.catch(() => say('The server has ended. It starts again with your next change to it.'));
  }
  if (isNew('node') || isNew('bridge')) say('Changes to the host, its worker or the bridge need a new “npm run dev”.');
  built = seen;
}

say('Watching for changes…');
const shell = process.ppid;
for (;;) {
  await pause(POLL_MS);
  // A signal to npm ends only the shell between npm and this process.
  if (process.ppid !== shell) quit();
  if (await unchangedVersion()) continue;
  const names = partNames();
  if (isDeepStrictEqual(names, seen)) continue;
  seen = names;
  await rebuild();
}
