/*
 * Copies a room from a small local HTTP server into a real SQLite cache in a temporary folder. The
 * server builds its answers from the variables `count`, `edited` and `isOld` and logs each request
 * in `asked`, so a test can tell exactly which pages a copy fetched. Server, database and
 * variables are shared by the tests. They are reset before each test except for `count`, which a
 * test has to set before its first copy.
 */
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { httpServer } from '../../../test/http-server';
import { removeFolder } from '../../../test/remove-folder';
import type { AuthState } from '../../common/desktop';
import type { TranscriptPage } from '../../common/transcript-pages';
import { offlineCache } from './cache';
import { type CopyRoom, createCopyRoom } from './copy-room';
import { offlineDatabase } from './database';

const folder = mkdtempSync(join(tmpdir(), 'nuvra-copy-'));
const database = offlineDatabase(join(folder, 'offline.db'));
const cache = offlineCache(database);
const person = (id: string) => ({ token: `token of ${id}`, user: { id } }) as AuthState;

/** How many messages the server has in pages of ten, which of them are edited, and what it was asked for. */
let count: number;
let edited: number[];
let asked: string[];
let isOld: boolean;
let answering = (_query: URLSearchParams) => {};
/**
 * A page request is logged by its `from`, a request for the list as 'list', or as 'unchanged' when
 * the tag it sends still fits. The tag is made of `count` and `edited`, so changing either one
 * makes the next list come in full.
 */
const server = httpServer(({ url, headers }, response) => {
  const query = new URL(url!, 'http://server').searchParams;
  const tag = `"${count} ${edited}"`;
  const isCopied = headers['if-none-match'] === tag;
  asked.push(query.get('from') ?? (isCopied ? 'unchanged' : 'list'));
  // Runs before `count` is looked at, so a hook that sets it to -1 makes this very request fail
  // with a 500.
  answering(query);
  if (count < 0) return response.writeHead(500).end();
  const messages = Array.from({ length: count }, (_, ts) => ({
    id: `m${ts}`,
    ts,
    content: edited.includes(ts) ? 'Ö' : 'ä',
  }));
  const pages: TranscriptPage[] = [];
  for (let from = 0; from < count; from += 10) {
    const part = messages.slice(from, from + 10);
    // The digest is made of the contents, so an edit changes that of its own page only. With 25
    // messages the last page runs from 20 until 24; once there are 31 it runs until 29 and counts
    // as changed too.
    pages.push({ from, until: part.at(-1)!.ts, digest: part.map(({ content }) => content).join('') });
  }
  const room = { id: 'a/b', agents: [] };
  const [from, until] = [Number(query.get('from')), Number(query.get('until'))];
  const inPage = messages.filter(({ ts }) => ts >= from && ts <= until);
  if (query.has('from')) return response.end(JSON.stringify({ room, messages: inPage }));
  if (isCopied) return response.writeHead(304, { ETag: tag }).end();
  response.writeHead(200, { ETag: tag });
  response.end(JSON.stringify(isOld ? { room, messages } : { room, pages, isWhole: true }));
});

/** Of a room that was just opened nothing is copied yet. */
function startOver(): void {
  cache.wipeOfflineUser('u');
  // Without this a copy would end before its first request, as it does when the cache has no copy
  // state for the room.
  cache.touchOfflineRoom('u', 'a/b');
}

let signedIn: AuthState | null;
/**
 * Each call starts a queue of its own, as a restart does. The port is read here because it is
 * known only once the server listens.
 */
const newCopyRoom = (): CopyRoom => {
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return createCopyRoom({ serverUrl, auth: { getAuth: () => signedIn }, cache });
};
beforeAll(async () => void (await once(server.listen(0, '127.0.0.1'), 'listening')));
beforeEach(() => {
  [asked, edited, isOld] = [[], [], false];
  answering = () => {};
  signedIn = person('u');
  startOver();
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
  database.closeOfflineDb();
  removeFolder(folder);
});

/** What one more copy asked for, by an app that has just started. */
async function copied(): Promise<string[]> {
  asked = [];
  await newCopyRoom()('a/b');
  return asked;
}
const held = () => cache.getOfflineChat('u', 'a/b');

test('of a copied room only changed pages come again, also after a restart', async () => {
  count = 25;
  expect(await copied()).toEqual(['list', '20', '10', '0']);
  expect(held()).toMatchObject({ hasMoreHistory: false, messages: { length: 25, 3: { id: 'm3', content: 'ä' } } });
  expect(await copied()).toEqual(['unchanged']);
  count = 31;
  edited = [3];
  expect(await copied()).toEqual(['list', '30', '20', '0']);
  expect(held()).toMatchObject({ messages: { length: 31, 3: { content: 'Ö' } } });
  // The server doesn't know this message. The edit of message 4 makes page 0 come again, and
  // saving that page drops what the server no longer has between 0 and 9, which leaves 31.
  cache.upsertOfflineMessages('u', 'a/b', [{ id: 'gone', ts: 5 }]);
  edited = [4];
  await copied();
  expect(held()?.messages).toHaveLength(31);
  startOver();
  expect(await copied()).toEqual(['list', '30', '20', '10', '0']);
});

test('a copy that breaks off goes on from there, and the rooms of all windows come one after the other', async () => {
  count = 40;
  // Page 10 of the first copy fails, and so does the list of the second, which starts although the
  // first was rejected. Pages 30 and 20 are stored by then, so the next copy needs only 10 and 0.
  answering = (query) => {
    if (query.get('from') === '10') count = -1;
  };
  const copyRoom = newCopyRoom();
  const both = [copyRoom('a/b'), copyRoom('a/b')];
  expect((await Promise.allSettled(both)).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(asked).toEqual(['list', '30', '20', '10', 'list']);
  expect(held()).toMatchObject({ hasMoreHistory: true, messages: { length: 20 } });
  count = 40;
  answering = () => {};
  expect(await copied()).toEqual(['list', '10', '0']);
  expect(held()).toMatchObject({ hasMoreHistory: false, messages: { length: 40 } });
});

test('a room that is cleared away in the middle of a copy stays so, and comes whole once it is opened again', async () => {
  count = 25;
  let clear = () => cache.wipeOfflineUser('u');
  answering = (query) => {
    if (query.get('from') === '10') clear();
  };
  await copied();
  expect(held()).toBeNull();
  startOver();
  // Now the room is cleared and opened again while page 10 is on its way. Page 20 was stored
  // before that and is lost, 10 and 0 are stored after it, so the next copy fetches the list and
  // page 20 alone.
  clear = startOver;
  await copied();
  answering = () => {};
  expect(await copied()).toEqual(['list', '20']);
  expect(held()).toMatchObject({ hasMoreHistory: false, messages: { length: 25 } });
});

// 2000 is exactly the cap of such an export, so it may have been cut off, while 3 is below it and
// counts as complete.
test.each([
  [3, false],
  [2000, true],
])('an earlier server sends %i messages at once, and there may be older ones: %s', async (length, hasMoreHistory) => {
  isOld = true;
  count = length;
  expect(await copied()).toEqual(['list']);
  expect(held()).toMatchObject({ hasMoreHistory, messages: { length: Math.min(length, 200) } });
  expect(await copied()).toEqual(['unchanged']);
});

test('nothing is kept for somebody who has signed out meanwhile, and a refusal fails', async () => {
  signedIn = person('gone');
  cache.touchOfflineRoom('gone', 'a/b');
  count = 1;
  // The account changes while the list is being answered. The copy compares user ids after each
  // answer and stops before it stores anything.
  answering = () => {
    signedIn = person('next');
  };
  await copied();
  expect([cache.getOfflineChat('gone', 'a/b'), cache.getOfflineChat('next', 'a/b')]).toEqual([null, null]);
  answering = () => {};
  signedIn = person('u');
  count = -1;
  await expect(copied()).rejects.toThrow('500');
});
