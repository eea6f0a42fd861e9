// Starts Nuvra: the workspace server (unless PLOVE_SERVER_URL names one) and the app with its windows.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { ensureBrowser, ensureBuild, ensurePackages, root, say, stop } from './setup.mjs';

await ensurePackages();
const browser = await ensureBrowser();
await ensureBuild();

const children = new Set();
function start(program, args, env, stdio = 'inherit') {
  const child = spawn(process.execPath, ['--enable-source-maps', join(root, 'dist', 'node', program), ...args], {
    cwd: root,
    env: { ...process.env, ...env },
    stdio,
  });
  children.add(child);
  child.on('exit', () => children.delete(child));
  return child;
}

/** The server says where it listens; one that runs already answers for the new one, which then ends. */
function startServer() {
  const server = start('server.js', [], {}, ['ignore', 'pipe', 'inherit']);
  return new Promise((resolve) => {
    let ready = false;
    const done = (url) => {
      ready = true;
      resolve(url);
    };
    createInterface({ input: server.stdout }).on('line', (line) => {
      const url = line.match(/^Nuvra server listening on (\S+)/)?.[1];
      if (url) done(url);
      else console.log(line);
    });
    server.on('close', () => {
      if (!ready) stop('The workspace server ended before it was ready.');
    });
  });
}

const serverUrl = process.env.PLOVE_SERVER_URL?.trim() || (await startServer());
if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  say('There is no display here: the windows run without being shown.');
}
const host = start('host.js', process.argv.slice(2), {
  PLOVE_SERVER_URL: serverUrl,
  NUVRA_BROWSER: browser,
  NUVRA_LAUNCHER: join(root, 'scripts', 'start.mjs'),
});

// The host ends first, in its own order; the server goes last.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => host.kill(signal === 'SIGHUP' ? 'SIGTERM' : signal));
host.on('exit', (code) => {
  for (const child of children) child.kill('SIGTERM');
  process.exitCode = code ?? 0;
});
