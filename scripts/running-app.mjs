// Asks a Nuvra that runs already before anything is installed or built under it. Imports nothing but Node itself, since
// there may be no packages yet.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';

/** A running app that says nothing for so long is worth a word. */
const SILENCE_MS = 5000;
/** An early version takes the start and hangs up at once, since it can't offer anything. */
const HANG_UP_MS = 500;

/**
 * A setting from the command line, of two equal ones the last. A link comes after them, and where the system splits it,
 * its pieces must not count.
 */
export function argumentOf(flag) {
  const args = process.argv.slice(2);
  const end = args.findIndex((argument) => !argument.startsWith('--'));
  const settings = end < 0 ? args : args.slice(0, end);
  return settings.findLast((argument) => argument.startsWith(flag))?.slice(flag.length);
}

const SERVER = '--server-url';

/**
 * Puts a server that people name in another way where all settings are read: after a blank, or as an option of
 * `npm start` itself, which npm keeps. They would find themselves on a server of their own, and make an account there.
 */
export function readNamedServer(args = process.argv, env = process.env) {
  const { npm_config_server_url: keptByNpm } = env;
  delete env.npm_config_server_url;
  // After a blank npm keeps the name alone, and passes the address on.
  if (keptByNpm) args.splice(2, 0, keptByNpm === 'true' ? SERVER : `${SERVER}=${keptByNpm}`);
  const at = args.indexOf(SERVER);
  // Not among the pieces of a link.
  if (at < 0 || args.slice(2, at).some((argument) => !argument.startsWith('--'))) return;
  args.splice(at, 2, `${SERVER}=${args[at + 1] ?? ''}`);
}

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
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 24);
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

/** The address of a workspace server that works with this person's data, as src/server/core/data-folder.ts notes it. */
export async function runningServer() {
  const named = argumentOf('--server-data=') || process.env.NUVRA_SERVER_DATA?.trim();
  try {
    const folder = named || join(homedir(), '.local', 'share', 'nuvra-server');
    const address = readFileSync(join(folder, 'running'), 'utf8').trim();
    const { hostname, port } = new URL(address);
    return (await answers(Number(port) || 80, hostname.replace(/^\[|\]$/g, ''))) ? address : null;
  } catch {
    return null;
  }
}

/** Whether the app runs. Nothing of it shows. */
export const isAppRunning = () => answers(socketAddress(userDataFolder()));

/**
 * Brings a running app to the front, which offers to restart into the new version. Comes true once nothing runs any
 * more, and false when the running one stays. `onTaken` is called when there is one to wait for, and `onSilence` when that
 * one doesn't answer, as while it ends.
 */
export function letRunningAppEnd({ onTaken, onSilence }) {
  return new Promise((done) => {
    const command = JSON.stringify([...process.argv, '--new-version']);
    const socket = connect(socketAddress(userDataFolder()), () => socket.write(`${command}\n`));
    const silence = setTimeout(() => onSilence?.(), SILENCE_MS);
    let answer = '';
    let offer;
    socket.setEncoding('utf8');
    socket.on('data', (text) => {
      clearTimeout(silence);
      answer += text;
      if (answer === 'taken') offer = setTimeout(onTaken, HANG_UP_MS);
    });
    socket.on('error', () => {});
    // The app leaves the connection open when it quits, so this is the end of its process.
    socket.on('close', () => {
      clearTimeout(silence);
      clearTimeout(offer);
      done(answer === '' || answer.endsWith('restart'));
    });
  });
}
