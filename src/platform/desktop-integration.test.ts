import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { registerLinkScheme } from './link-scheme';
import { setLoginItem } from './login-item';
import { openExternal } from './open-external';

let application: { name: string; appId: string; scheme: string; userData: string };
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-desktop-'));
  mkdirSync(join(folder, 'bin'));
  application = { name: 'Nuvra', appId: 'app.nuvra.desktop', scheme: 'nuvra', userData: join(folder, 'app') };
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'));
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'));
  vi.stubEnv('PATH', [join(folder, 'bin'), process.env.PATH].join(delimiter));
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** A program of the system that notes its arguments. */
function program(name: string, exitCode = 0): { path: string; calls(): string[] } {
  const path = join(folder, 'bin', name);
  const log = `${path}.log`;
  writeFileSync(path, `#!/bin/sh\nprintf '%s\\n' "$*" >> '${log}'\nexit ${exitCode}\n`);
  chmodSync(path, 0o755);
  return { path, calls: () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []) };
}

describe.runIf(process.platform === 'linux')('on a Linux desktop', () => {
  test.each(['Müller/nuvra', "My $Apps/100%/it's", 'plain'])(
    'links start the application in “%s”, also where their opener reads no quotes',
    async (clone) => {
      const xdgMime = program('xdg-mime');
      const launcher = program('start.mjs');
      const place = join(folder, clone);
      mkdirSync(place, { recursive: true });
      renameSync(launcher.path, join(place, 'start.mjs'));
      await registerLinkScheme({ ...application, relaunch: [join(place, 'start.mjs'), '--server-url=http://a'] });
      const entry = readFileSync(join(folder, 'data/applications/app.nuvra.desktop.desktop'), 'utf8');
      expect(entry).toContain('\nMimeType=x-scheme-handler/nuvra;\n');
      expect(xdgMime.calls()).toEqual(['default app.nuvra.desktop.desktop x-scheme-handler/nuvra']);
      // As that opener does it: the line is split at its blanks.
      const [command, ...args] = entry
        .match(/^Exec=(.*)$/m)![1]!
        .replace('%u', 'nuvra://auth?code=1')
        .split(' ');
      execFileSync(command!, args);
      expect(launcher.calls()).toEqual(['--server-url=http://a nuvra://auth?code=1']);
    },
  );

  test('a home with a blank promises no links, since openers that read no quotes reach nothing in it', async () => {
    const xdgMime = program('xdg-mime');
    const userData = join(folder, 'my home');
    const relaunch = [join(folder, 'a clone', 'start.mjs')];
    await expect(registerLinkScheme({ ...application, userData, relaunch })).rejects.toThrow('could not be made');
    expect(xdgMime.calls()).toHaveLength(1);
  });

  test('a desktop that refuses is told of in a sentence', async () => {
    program('xdg-mime', 1);
    await expect(registerLinkScheme({ ...application, relaunch: ['nuvra'] })).rejects.toThrow(
      'Nuvra could not be made the program that opens nuvra: links.',
    );
  });

  test('the login item comes and goes', async () => {
    const file = join(folder, 'config/autostart/app.nuvra.desktop.desktop');
    await setLoginItem(true, { ...application, relaunch: ['/opt/nuvra'] });
    expect(readFileSync(file, 'utf8')).toContain('Exec=/opt/nuvra\n');
    await setLoginItem(false, { ...application, relaunch: ['/opt/nuvra'] });
    await setLoginItem(false, { ...application, relaunch: ['/opt/nuvra'] });
    expect(existsSync(file)).toBe(false);
  });
});

test('on Windows neither links nor the login item open a console', async () => {
  const reg = program('reg');
  const relaunch = ['C:\\\\node.exe', 'C:\\\\100%\\\\start.mjs'];
  await registerLinkScheme({ ...application, relaunch }, 'win32');
  await setLoginItem(true, { ...application, relaunch }, 'win32');
  const [link, login] = reg.calls().filter((call) => call.includes('node.exe'));
  expect(link).toContain('"conhost.exe" "--headless" "C:\\\\node.exe" "C:\\\\100%%\\\\start.mjs" "%1"');
  expect(login).toContain('"conhost.exe" "--headless" "C:\\\\node.exe" "C:\\\\100%\\\\start.mjs"');
});

test('only web and mail addresses go to other programs, as one argument', async () => {
  const opener = program('open-it');
  vi.stubEnv('NUVRA_OPEN_COMMAND', opener.path);
  await openExternal('https://example.com/?a=1&b=$(id) c');
  await openExternal('MAILTO:owner@example.com');
  for (const url of ['file:///etc/passwd', 'javascript:alert(1)', '/etc/passwd', '--help']) {
    await expect(openExternal(url)).rejects.toThrow('Only web and mail addresses');
  }
  expect(opener.calls()).toEqual(['https://example.com/?a=1&b=$(id)%20c', 'mailto:owner@example.com']);
});

test.each([
  ['refuses', () => program('open-it', 3).path],
  ['is missing', () => join(folder, 'nothing')],
])('an opener that %s is a failure', async (_how, opener) => {
  vi.stubEnv('NUVRA_OPEN_COMMAND', opener());
  await expect(openExternal('https://example.com')).rejects.toThrow('The system found no program');
});

test('without a program for the web the browser that is at hand opens it, but no mail', async () => {
  const browser = program('browser');
  vi.stubEnv('NUVRA_OPEN_COMMAND', program('open-it', 3).path);
  await openExternal('https://example.com', [browser.path, '--no-first-run']);
  await expect(openExternal('mailto:owner@example.com', [browser.path])).rejects.toThrow('found no program');
  expect(browser.calls()).toEqual(['--no-first-run https://example.com/']);
});

test('an opener that looks for a program for some seconds has opened nothing yet', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const browser = program('browser');
  const found = join(folder, 'none');
  writeFileSync(join(folder, 'slow'), `#!/bin/sh\nuntil [ -e '${found}' ]; do sleep 0.01; done; exit 3`, {
    mode: 0o755,
  });
  vi.stubEnv('NUVRA_OPEN_COMMAND', join(folder, 'slow'));
  const opened = openExternal('https://example.com', [browser.path]);
  vi.advanceTimersByTime(5000);
  writeFileSync(found, '');
  await opened;
  vi.useRealTimers();
  expect(browser.calls()).toHaveLength(1);
});
