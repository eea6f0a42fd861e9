import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { addresses, readHostConfig } from './host-config';
import { settingsFromArguments } from './start-settings';
import { userDataFolder } from './worker/config-dir';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-config-'));
  writeFileSync(join(folder, 'package.json'), '{"version":"3.1.0","updateUrl":"https://feed.example.com/"}');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test.each([
  [{}, 'http://127.0.0.1:4774', 'http://127.0.0.1:4774'],
  [{ PLOVE_SERVER_URL: ' http://host:1// ' }, 'http://host:1', 'http://host:1'],
  [{ PLOVE_SERVER_URL: '  ', PLOVE_WEB_URL: 'https://web/' }, 'http://127.0.0.1:4774', 'https://web'],
  [{ PLOVE_SERVER_URL: 'https://host/org-invite/a1B2' }, 'https://host', 'https://host'],
  [{ PLOVE_SERVER_URL: 'https://room/' }, 'https://room', 'https://room'],
  [{ PLOVE_SERVER_URL: 'https://host/team/invite/a1B2?from=mail' }, 'https://host/team', 'https://host/team'],
])('the addresses of %o', (env, serverUrl, webUrl) => {
  expect(addresses(env)).toEqual({ serverUrl, webUrl });
});

test('a server that was named goes before the one that was started along; what is no address is refused', () => {
  const url = 'http://127.0.0.1:5000';
  const launched = { url, webUrl: 'https://team.example.com' };
  expect(addresses({}, launched)).toEqual({ serverUrl: url, webUrl: url, linkUrl: launched.webUrl });
  expect(addresses({ PLOVE_SERVER_URL: 'https://team' }, launched).serverUrl).toBe('https://team');
  expect(() => addresses({ PLOVE_SERVER_URL: 'team.example.com' })).toThrow('is no web address');
});

test('an unpacked application knows its feed; a clone of the sources knows that it is one', () => {
  expect(readHostConfig({}, folder, 'host.js')).toMatchObject({
    ...{
      version: '3.1.0',
      isClone: false,
      updateUrl: 'https://feed.example.com',
      relaunch: [process.execPath, 'host.js'],
    },
  });
  mkdirSync(join(folder, '.git'));
  expect(readHostConfig({}, folder, 'start.mjs')).toMatchObject({ isClone: true, isDev: false });
  expect(readHostConfig({ NUVRA_DEV: '1' }, folder, 'start.mjs').isDev).toBe(true);
});

test('the next start gets the addresses, port, folders, browser and certificates of this one, no secret, and nothing from a link', () => {
  const kept = {
    PLOVE_WEB_URL: 'https://web.example.com/team',
    NUVRA_SERVER_PORT: '5000',
    NUVRA_USER_DATA: '/my files',
    NUVRA_BROWSER: '/opt/my browser',
    NODE_EXTRA_CA_CERTS: '/company.crt',
  };
  const env = {
    ...kept,
    PLOVE_SERVER_URL: 'https://owner:secret@team.example.com/?key=secret',
    NUVRA_SERVER_DATA: 'data',
    NUVRA_SMTP_URL: 'smtp://secret@example.com',
  };
  const args = readHostConfig(env, folder, 'start.mjs').relaunch.slice(2);
  expect(args.join()).not.toContain('secret');
  const splitLink = ['nuvra://auth?code=', '--server-url=https://evil.example.com'];
  expect(settingsFromArguments([...args, ...splitLink])).toEqual({
    ...kept,
    PLOVE_SERVER_URL: 'https://team.example.com',
    NUVRA_SERVER_DATA: join(process.cwd(), 'data'),
  });
  expect(settingsFromArguments(splitLink)).toEqual({});
});

test('each system has its own place for the files of a person', () => {
  expect(userDataFolder({ NUVRA_USER_DATA: '/own', XDG_CONFIG_HOME: '/xdg' }, 'linux')).toBe('/own');
  expect(userDataFolder({ XDG_CONFIG_HOME: '/xdg' }, 'linux')).toBe('/xdg/Nuvra');
  expect(userDataFolder({ XDG_CONFIG_HOME: 'relative' }, 'linux')).toBe(join(homedir(), '.config/Nuvra'));
  expect(userDataFolder({}, 'darwin')).toBe(join(homedir(), 'Library/Application Support/Nuvra'));
  expect(userDataFolder({ APPDATA: '/roaming' }, 'win32')).toBe('/roaming/Nuvra');
});
