import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { httpServer } from '../../../test/http-server';
import { removeFolder } from '../../../test/remove-folder';
import type { AuthState } from '../../common/desktop';
import { offlineCache } from './cache';
import { type CopyRoom, createCopyRoom } from './copy-room';
import { offlineDatabase } from './database';

const folder = mkdtempSync(join(tmpdir(), 'nuvra-copy-'));
const database = offlineDatabase(join(folder, 'offline.db'));
const cache = offlineCache(database);
const person = (id: string) => ({ token: `token of ${id}`, user: { id } }) as AuthState;

/** The server's messages, and what it was asked: whose token, and whether the last copy was named. */
let count: number;
let asked: string[];
let answering = () => {};
const server = httpServer(({ url, headers }, response) => {
  asked.push([url, headers.authorization, headers['if-none-match']].join(' '));
  answering();
  const tag = `"${count}"`;
  if (count < 0) return response.writeHead(500).end();
  if (headers['if-none-match'] === tag) return response.writeHead(304, { ETag: tag }).end();
  const messages = Array.from({ length: count }, (_, ts) => ({ id: `m${ts}`, ts, content: 'ä' }));
  response.writeHead(200, { ETag: tag }).end(JSON.stringify({ room: { id: 'a/b', agents: [] }, messages }));
});

let signedIn: AuthState | null;
let copyRoom: CopyRoom;
beforeAll(async () => void (await once(server.listen(0, '127.0.0.1'), 'listening')));
beforeEach(() => {
  asked = [];
  answering = () => {};
  signedIn = person('u');
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  copyRoom = createCopyRoom({ serverUrl, auth: { getAuth: () => signedIn }, cache });
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
  database.closeOfflineDb();
  removeFolder(folder);
});

test('a room is copied whole, and again only when the server has something else or the copy is gone', async () => {
  const address = '/api/rooms/a%2Fb/export?summary=0 Bearer token of u';
  count = 3;
  await copyRoom('a/b');
  expect(cache.getOfflineChat('u', 'a/b')).toMatchObject({
    messages: [{ id: 'm0' }, { id: 'm1' }, { id: 'm2', content: 'ä' }],
    hasMoreHistory: false,
  });
  await copyRoom('a/b');
  cache.wipeOfflineUser('u');
  await copyRoom('a/b');
  expect(cache.getOfflineChat('u', 'a/b')).toBeNull();
  await copyRoom('a/b');
  expect(cache.getOfflineChat('u', 'a/b')?.messages).toHaveLength(3);
  expect(asked).toEqual([`${address} `, `${address} "3"`, `${address} "3"`, `${address} `]);
});

test('an export that is as long as exports get may lack older messages', async () => {
  count = 2000;
  await copyRoom('a/b');
  expect(cache.getOfflineChat('u', 'a/b')?.hasMoreHistory).toBe(true);
});

test('nothing is kept for somebody who has signed out meanwhile, and a refusal fails', async () => {
  signedIn = person('gone');
  count = 1;
  answering = () => {
    signedIn = person('next');
  };
  await copyRoom('a/b');
  expect([cache.getOfflineChat('gone', 'a/b'), cache.getOfflineChat('next', 'a/b')]).toEqual([null, null]);
  count = -1;
  await expect(copyRoom('a/b')).rejects.toThrow('500');
});
