// Asks a Nuvra that runs already before anything is installed or built under it. Imports nothing but Node itself, since
// there may be no packages yet.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { isAbsolute, join, resolve } from 'node:path';

/** A running app that says nothing for so long is worth a word. */
const SILENCE_MS = 5000;

/** A setting from the command line. A link comes last, and where the system splits it, its pieces must not count. */
export function argumentOf(flag) {
  const args = process.argv.slice(2);
  const end = args.findIndex((argument) => !argument.startsWith('--'));
  const settings = end < 0 ? args : args.slice(0, end);
  return settings.find((argument) => argument.startsWith(flag))?.slice(flag.length);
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

/** The address of a workspace server that works with this person's data, as src/server/core/data-folder.ts notes it. */
export function runningServer() {
  const folder = process.env.NUVRA_SERVER_DATA?.trim() || join(homedir(), '.local', 'share', 'nuvra-server');
  return new Promise((done) => {
    try {
      const address = readFileSync(join(folder, 'running'), 'utf8').trim();
      const { hostname, port } = new URL(address);
      const socket = connect(Number(port), hostname.replace(/^\[|\]$/g, ''), () => {
        socket.destroy();
        done(address);
      });
      socket.on('error', () => done(null));
    } catch {
      done(null);
    }
  });
}

/** Whether the app runs. It isn't told, and nothing of it shows. */
export function isAppRunning() {
  return new Promise((done) => {
    const socket = connect(socketAddress(userDataFolder()), () => {
      socket.destroy();
      done(true);
    });
    socket.on('error', () => done(false));
  });
}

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
    socket.setEncoding('utf8');
    socket.on('data', (text) => {
      clearTimeout(silence);
      answer += text;
      if (answer === 'taken') onTaken();
    });
    socket.on('error', () => {});
    // The app leaves the connection open when it quits, so this is the end of its process.
    socket.on('close', () => {
      clearTimeout(silence);
      done(answer === '' || answer.endsWith('restart'));
    });
  });
}
