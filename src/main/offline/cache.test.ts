import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../common/chat';
import type { OfflineChat } from '../../common/desktop';
import { offlineCache } from './cache';
import { offlineDatabase } from './database';
import { offlineHandlers } from './handlers';
import { packMessage } from './messages';

let folder: string;
let database: ReturnType<typeof offlineDatabase>;
let cache: ReturnType<typeof offlineCache>;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-cache-'));
  database = offlineDatabase(join(folder, 'offline.db'));
  cache = offlineCache(database);
});
afterEach(() => {
  vi.useRealTimers();
  database.closeOfflineDb();
  rmSync(folder, { recursive: true, force: true });
});

const message = (id: string, ts: number, more: object = {}) =>
  ({ id, ts, roomId: 'r', role: 'user', content: id, ...more }) as ChatMessage;
const many = (count: number, ts: (i: number) => number = (i) => i) =>
  Array.from({ length: count }, (_, i) => message(`m${String(i).padStart(5, '0')}`, ts(i)));
const room = (id: string, orgId?: string) => ({ id, name: id, orgId });
const ids = (list: { id: string }[] | undefined) => list?.map(({ id }) => id);
const chatIds = (roomId = 'r') => ids(cache.getOfflineChat('u', roomId)?.messages);

/** The whole cached transcript, read as a page reads it: newest part first. */
function wholeChat(roomId = 'r'): ChatMessage[][] {
  const parts: ChatMessage[][] = [];
  let before: OfflineChat['olderCached'];
  do {
    const chat = cache.getOfflineChat('u', roomId, before);
    parts.unshift(chat?.messages ?? []);
    before = chat?.olderCached;
  } while (before);
  return parts;
}

test('a newer copy of a message is laid over the stored one', () => {
  cache.upsertOfflineMessages('u', 'r', [message('a', 1, { thinking: 'why', toolName: 'edit', diffPatch: 'd' })]);
  cache.upsertOfflineMessages('u', 'r', [{ id: 'a', ts: 2, content: 'new', thinking: '  ', toolName: null }]);
  expect(cache.getOfflineChat('u', 'r')?.messages).toEqual([
    { id: 'a', ts: 2, roomId: 'r', role: 'user', content: 'new', thinking: 'why', toolName: null, diffPatch: 'd' },
  ]);
});

test('very long messages are shrunk, unfit ones left out', () => {
  const mark = '\n… [truncated in the offline copy]';
  const long = packMessage(message('a', 1, { content: 'x'.repeat(2_000_000) }));
  expect(long?.message.content).toBe('x'.repeat(400_000) + mark);
  const least = packMessage(
    message('a', 1, { content: 'x'.repeat(500_000), other: 'y'.repeat(1_400_000), diffPatch: 'd' }),
  );
  expect(JSON.parse(least!.json)).toEqual(
    message('a', 1, { content: 'x'.repeat(80_000), other: 'y'.repeat(1_400_000) }),
  );
  const unfit = [null, 'text', message('a'.repeat(129), 1), message('', 1), message('a', Number.NaN), { id: 'a' }];
  cache.upsertOfflineMessages('u', 'r', [...unfit, message('ok', 1)]);
  cache.upsertOfflineMessages('u', 'r', 'no list');
  expect(chatIds()).toEqual(['ok']);
});

test('a room keeps its newest 4,000 messages and knows that the server has more', () => {
  cache.upsertOfflineMessages('u', 'r', many(4001), { hasMoreHistory: false });
  expect(cache.getOfflineChat('u', 'r')?.hasMoreHistory).toBe(true);
  expect(wholeChat().flat()).toEqual(many(4001).slice(1));
  cache.upsertOfflineMessages('u', 'same', many(4001, () => 7).reverse());
  expect(ids(wholeChat('same').flat())).toEqual(ids(many(4001).slice(1)));
});

test('a transcript is answered in parts of bounded size', () => {
  cache.upsertOfflineMessages(
    'u',
    'r',
    many(450, (i) => Math.floor(i / 7)),
  );
  expect(wholeChat().map((part) => part.length)).toEqual([50, 200, 200]);
  expect(ids(wholeChat().flat())).toEqual(ids(many(450)));
  const large = many(5).map((one) => ({ ...one, content: 'x'.repeat(400_000) }));
  cache.upsertOfflineMessages('u', 'large', large);
  expect(wholeChat('large').map((part) => part.length)).toEqual([1, 2, 2]);
});

test('a complete transcript replaces what is held up to its newest message', () => {
  const commit = (list: ChatMessage[], complete: boolean) =>
    cache.commitOfflineTranscript('u', 'r', list, { complete, agents: [] });
  cache.upsertOfflineMessages(
    'u',
    'r',
    [5, 10, 15, 30].map((ts) => message(`t${ts}`, ts)),
    { hasMoreByAgent: { a: true } },
  );
  commit([message('t10', 10), message('t20', 20)], false);
  expect(chatIds()).toEqual(['t5', 't10', 't15', 't20', 't30']);
  expect(cache.getOfflineChat('u', 'r')).toMatchObject({ hasMoreHistory: true, hasMoreByAgent: { a: true } });
  commit([message('t10', 10), message('t20', 20)], true);
  expect(chatIds()).toEqual(['t10', 't20', 't30']);
  expect(cache.getOfflineChat('u', 'r')).toMatchObject({ hasMoreHistory: false, hasMoreByAgent: {} });
  commit([], true);
  expect(cache.getOfflineChat('u', 'r')).toMatchObject({
    messages: [],
    hasMoreHistory: false,
    syncedAt: expect.any(Number),
  });
});

test('a new room list of a workspace deletes only the rooms that it lacks', () => {
  const list = Array.from({ length: 600 }, (_, i) => room(`r${i}`, 'team'));
  cache.saveOfflineRooms('u', list, 'team');
  expect(cache.listOfflineRooms('u', 'team')).toHaveLength(500);
  cache.upsertOfflineMessages('u', 'r0', [message('a', 1)]);
  cache.upsertOfflineMessages('u', 'r1', [message('a', 1)]);
  // r0 now stands beyond the 500 that are stored again, but it is still there.
  cache.saveOfflineRooms('u', [...list.slice(2), list[0]], 'team');
  expect(chatIds('r0')).toEqual(['a']);
  expect(cache.getOfflineRoom('u', 'r0')).toEqual(room('r0', 'team'));
  expect([cache.getOfflineRoom('u', 'r1'), cache.getOfflineChat('u', 'r1')]).toEqual([null, null]);

  cache.saveOfflineRooms('u', []);
  cache.saveOfflineRooms('u', [], 'other');
  expect(cache.listOfflineRooms('u', 'team').length).toBeGreaterThan(500);
  cache.saveOfflineRooms('u', [], 'team');
  expect(cache.listOfflineRooms('u', 'team')).toEqual([]);
  expect(cache.getOfflineChat('u', 'r0')).toBeNull();
});

test('a list keeps its order, also when it is saved in pieces', () => {
  cache.saveOfflineRooms('u', [room('gone')], 'team');
  cache.saveOfflineRooms('u', [room('c'), room('a'), 'd', 'b'], 'team');
  cache.saveOfflineRooms('u', ['c', 'a', room('d'), room('b')], 'team');
  expect(ids(cache.listOfflineRooms('u', 'team'))).toEqual(['c', 'a', 'd', 'b']);
});

test('rooms are found by the workspace they were saved under and by their own', () => {
  cache.saveOfflineRooms('u', [room('a'), room('b', '')], 'team');
  cache.saveOfflineRooms('u', [room('c', 'team'), room('d')], 'personal');
  cache.saveOfflineRooms('u', [room('e', 'other'), { id: 'x\0' }, { id: 1 }, null]);
  expect(ids(cache.listOfflineRooms('u', 'personal'))?.sort()).toEqual(['a', 'b', 'c', 'd']);
  expect(ids(cache.listOfflineRooms('u', 'team'))?.sort()).toEqual(['a', 'b', 'c']);
  expect(ids(cache.listOfflineRooms('u', 'other'))).toEqual(['e']);
  expect(cache.listOfflineRooms('somebody-else', 'other')).toEqual([]);
});

test('background syncs are handed out one room at a time, the stalest first', () => {
  vi.useFakeTimers({ now: 1_000_000_000, toFake: ['Date'] });
  const later = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);
  for (let i = 0; i < 27; i++) {
    cache.touchOfflineRoom('u', `r${i}`);
    later(1);
  }
  cache.upsertOfflineMessages('u', 'never-opened', [message('a', 1)]);
  expect(cache.getOfflineChat('u', 'r26')).toBeNull();
  cache.commitOfflineTranscript('u', 'r26', [], { complete: true });
  expect([0, Number.NaN, -3].flatMap((limit) => cache.claimOfflineBackfill('u', limit))).toEqual(['r25', 'r24', 'r23']);
  // Only a copy that is there can be as new as the server's.
  expect(cache.confirmOfflineTranscript('u', 'r22')).toBe(false);
  expect(cache.claimOfflineBackfill('u', 9)).toEqual(['r22', 'r21', 'r20', 'r19', 'r18']);
  later(2);
  expect(cache.claimOfflineBackfill('u', 1)).toEqual(['r25']);
  later(20);
  const all = Array.from({ length: 6 }, () => cache.claimOfflineBackfill('u', 5)).flat();
  expect(all).toHaveLength(25);
  expect(all.at(-1)).toBe('r26');
  expect(all).not.toContain('r1');
});

test('the pages get the answers of an empty cache while nobody is signed in and when a statement fails', async () => {
  let userId = '';
  const handlers = offlineHandlers(cache, { currentUserId: () => userId });
  const from = {} as never;
  const answers = () => [
    handlers['offline:save-rooms'](from, [room('a')] as never),
    handlers['offline:list-rooms'](from, ''),
    handlers['offline:get-chat'](from, 'r'),
    handlers['offline:upsert-messages'](from, 'r', [message('a', 1)], 'odd' as never),
    handlers['offline:list-backfill'](from, 'abc' as never),
  ];
  expect(answers()).toEqual([false, [], null, false, []]);
  expect(readdirSync(folder)).toEqual([]);
  userId = 'u';
  expect(answers()).toEqual([true, [room('a')], null, true, []]);
  database.use(null, (db) => db.exec('DROP TABLE messages'));
  const silenced = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(answers()).toEqual([true, [room('a')], null, false, []]);
  silenced.mockRestore();
});
