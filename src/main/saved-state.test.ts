import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AuthState, DesktopSettings } from '../common/desktop';
import { createAuth } from './auth';
import { createSettings } from './settings';
import { userFiles } from './user-files';

const SERVER = 'http://127.0.0.1:4774';
const OWNER: AuthState = { token: 't1', user: { id: 'u1', email: 'owner@example.com', name: 'Owner' } };
const DEFAULTS: DesktopSettings = {
  localAgentsEnabled: true,
  notifyApprovals: true,
  notifyReviews: true,
  notifyRuns: true,
  openAtLogin: false,
  runInBackground: true,
};

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-state-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const write = (name: string, text: string) => writeFileSync(join(folder, name), text, { mode: 0o666 });
const stored = (name: string) => JSON.parse(readFileSync(join(folder, name), 'utf8'));
const authFor = (serverUrl = SERVER, broadcast = vi.fn()) =>
  createAuth({ files: userFiles(folder), serverUrl, broadcast });

test.each([
  ['no file', null, DEFAULTS],
  ['a cut-off file', '{"runInBackground": fal', DEFAULTS],
  ['another kind of JSON', '["runInBackground"]', DEFAULTS],
  ['one key', '{"runInBackground": false}', { ...DEFAULTS, runInBackground: false }],
  ['a value of another type', '{"openAtLogin": "yes", "notifyRuns": null}', DEFAULTS],
])('settings start from %s', (_, text, expected) => {
  if (text !== null) write('settings.json', text);
  expect(createSettings(userFiles(folder)).getSettings()).toEqual(expected);
});

test('a change of settings takes known booleans only and lasts over a restart', () => {
  const settings = createSettings(userFiles(folder));
  const changed = settings.updateSettings({ notifyRuns: false, localAgentsEnabled: 'no', theme: true });
  expect(changed).toEqual({ ...DEFAULTS, notifyRuns: false });
  expect(settings.updateSettings('nonsense')).toEqual(changed);
  expect(stored('settings.json')).toEqual(changed);
  expect(createSettings(userFiles(folder)).getSettings()).toEqual(changed);
});

test('a write that fails leaves the old file whole and nothing beside it', () => {
  const files = userFiles(folder);
  files.writeJson('settings.json', { old: true });
  mkdirSync(join(folder, 'window.json'));
  expect(() => files.writeJson('window.json', { width: 1 })).toThrow();
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  expect(() => files.writeJson('settings.json', circular)).toThrow();
  expect(stored('settings.json')).toEqual({ old: true });
  expect(readdirSync(folder).sort()).toEqual(['settings.json', 'window.json']);
});

test('a sign-in lasts over a restart, for its own server, in a file that only its person can read', () => {
  write('auth.json', 'left by somebody, readable by all');
  write('auth.bin', 'older');
  const broadcast = vi.fn();
  const auth = authFor(SERVER, broadcast);
  const received: unknown[] = [];
  auth.onAuthChange((next) => received.push(next));
  expect(auth.restoreAuth()).toBeNull();
  auth.setAuth(OWNER);
  expect(broadcast.mock.calls).toEqual([['auth:changed', OWNER]]);
  expect(received).toEqual([OWNER]);
  expect(statSync(join(folder, 'auth.json')).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(['auth.json']);

  expect(authFor().restoreAuth()).toEqual(OWNER);
  expect(authFor('HTTP://127.0.0.1:4774').restoreAuth()).toEqual(OWNER);
  expect(authFor('http://127.0.0.1:47740').restoreAuth()).toBeNull();
  expect(readdirSync(folder)).toEqual(['auth.json']);

  auth.setAuth(null);
  expect(readdirSync(folder)).toEqual([]);
  expect(authFor().restoreAuth()).toBeNull();
});

test('a sign-in waits while the app is at another server, and the own server may come back at another address', () => {
  const files = userFiles(folder);
  const own = (serverUrl: string) => createAuth({ files, serverUrl, isOwnServer: true, broadcast: vi.fn() });
  own(SERVER).setAuth(OWNER);
  const team = authFor('https://team.example.com');
  expect(team.restoreAuth()).toBeNull();
  const member = { token: 't2', user: { ...OWNER.user, id: 'u2' } };
  team.setAuth(member);
  expect([team.hasLeftOwnServer(), own(SERVER).hasLeftOwnServer()]).toEqual([true, false]);
  expect(own('http://127.0.0.1:5000').restoreAuth()).toEqual(OWNER);
  expect(authFor('http://127.0.0.1:5000').restoreAuth()).toBeNull();
  own('http://127.0.0.1:5000').setAuth(null);
  expect(own(SERVER).restoreAuth()).toBeNull();
  expect(authFor('https://team.example.com').restoreAuth()).toEqual(member);
});

test.each([
  ['cut off', '{"token":"t1","user":{"id":"u1"'],
  ['without a user id', JSON.stringify({ token: 't1', user: {}, serverUrl: SERVER })],
  ['without a token', JSON.stringify({ token: '', user: OWNER.user, serverUrl: SERVER })],
  ['without a server', JSON.stringify(OWNER)],
  ['null', 'null'],
])('a saved sign-in that is %s counts as signed out', (_, text) => {
  write('auth.json', text);
  expect(authFor().restoreAuth()).toBeNull();
});

test('a sign-in that can not be saved signs nobody in', () => {
  mkdirSync(join(folder, 'auth.json', 'in-the-way'), { recursive: true });
  const broadcast = vi.fn();
  const auth = authFor(SERVER, broadcast);
  expect(() => auth.setAuth(OWNER)).toThrow('The sign-in could not be saved on this computer.');
  expect(auth.getAuth()).toBeNull();
  expect(broadcast).not.toHaveBeenCalled();
});

test('a setting that can not be saved stays as it was', () => {
  mkdirSync(join(folder, 'settings.json', 'in-the-way'), { recursive: true });
  const settings = createSettings(userFiles(folder));
  expect(() => settings.updateSettings({ notifyRuns: false })).toThrow('could not be saved');
  expect(settings.getSettings()).toEqual(DEFAULTS);
});
