// Until the end of 2026 Nuvra ran from plain folders in `dist`, and from `node_modules`. One that was started then keeps
// them until it has ended.
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';
import { argumentOf, digest, root } from './setup.mjs';

const DIST = join(root, 'dist');
const SILENCE_MS = 5000;

// Both as in src/main/worker/config-dir.ts and src/platform/instance-lock.ts; a test holds them together.

function userDataFolder() {
  const own = argumentOf('--user-data=') || process.env.NUVRA_USER_DATA?.trim();
  if (own) return resolve(own);
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'Nuvra');
  if (process.platform === 'win32') {
    return join(process.env.APPDATA || join(homedir(), 'AppData', 'Roaming'), 'Nuvra');
  }
  const configured = process.env.XDG_CONFIG_HOME;
  return join(configured && isAbsolute(configured) ? configured : join(homedir(), '.config'), 'Nuvra');
}

function socketAddress(folder) {
  const name = digest(folder).slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\nuvra-${name}`;
  const address = join(folder, 'instance.sock');
  return Buffer.byteLength(address) <= 100 ? address : join(tmpdir(), `nuvra-${name}`, 'instance.sock');
}

/** Whether something takes connections there. It isn't told anything. */
function answers(...address) {
  return new Promise((done) => {
    const socket = connect(...address, () => {
      done(true);
      socket.destroy();
    });
    // From a network that this computer has left comes no answer at all.
    socket.setTimeout(SILENCE_MS, () => socket.destroy());
    socket.on('error', () => {});
    socket.on('close', () => done(false));
  });
}

/** Whether a workspace server works with this person's data. src/server/core/data-folder.ts notes where it answers. */
async function isServerRunning() {
  const named = argumentOf('--server-data=') || process.env.NUVRA_SERVER_DATA?.trim();
  try {
    const folder = named || join(homedir(), '.local', 'share', 'nuvra-server');
    const { hostname, port } = new URL(readFileSync(join(folder, 'running'), 'utf8').trim());
    return await answers(Number(port) || 80, hostname.replace(/^\[|\]$/g, ''));
  } catch {
    return false;
  }
}

/** Nothing of it shows. */
export const isAppRunning = () => answers(socketAddress(userDataFolder()));

/** Whether an app or a server may have been started from the plain folders, and still run. */
export const mayRun = async () =>
  existsSync(join(DIST, '.node')) && ((await isAppRunning()) || (await isServerRunning()));

/** Removes the plain folders once there is a newer version, and nobody needs them. */
export async function clearAway() {
  if (!existsSync(join(DIST, '.node')) || !existsSync(join(DIST, 'newest')) || (await mayRun())) return;
  for (const name of readdirSync(DIST)) {
    const isOfThen = /^(\.(pages|node|cli|bridge|checked|busy|former-packages)|pages|cli|bridge)$/.test(name);
    if (isOfThen) rmSync(join(DIST, name), { recursive: true, force: true });
  }
  for (const name of readdirSync(join(DIST, 'node'))) {
    if (name !== 'server.js') rmSync(join(DIST, 'node', name));
  }
}
