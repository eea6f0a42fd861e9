import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { removeFolder } from '../../test/remove-folder';
import { rememberServer, resumeLastServer } from './last-server';
import { userFiles } from './user-files';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-server-'));
});
afterEach(() => removeFolder(folder));

function startWith(env: Record<string, string>) {
  const found: NodeJS.ProcessEnv = { ...env };
  const files = userFiles(folder);
  resumeLastServer(found, files);
  rememberServer(found, files);
  return found;
}

test('a plain start goes to the server used last, until another one or the own one is named', () => {
  const team = { PLOVE_SERVER_URL: 'https://team.example.com', PLOVE_WEB_URL: 'https://web.example.com' };
  expect(startWith({})).toEqual({});
  expect(startWith(team)).toEqual(team);
  expect(startWith({})).toEqual(team);
  expect(startWith({ PLOVE_SERVER_URL: 'https://other.example.com' })).toEqual({
    PLOVE_SERVER_URL: 'https://other.example.com',
  });
  expect(startWith({ PLOVE_SERVER_URL: ' ' }).PLOVE_SERVER_URL).toBe('https://other.example.com');
  expect(startWith({ ...team, PLOVE_SERVER_URL: 'own' })).toEqual({});
  expect(startWith({})).toEqual({});
  userFiles(folder).writeJson('server.json', { serverUrl: 'file:///etc' });
  expect(startWith({})).toEqual({});
});
