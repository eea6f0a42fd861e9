// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopBootstrap, HubConnectionState } from '../../common/desktop';
import { installDesktop } from '../testing/desktop';
import { agent, message } from '../testing/room-server';

const calls: unknown[][] = [];
const claims: string[][] = [];
let connection: (state: HubConnectionState) => void = () => {};
installDesktop({
  bootstrap: async () => ({ connection: 'online' }) as DesktopBootstrap,
  onConnection: (listener: typeof connection) => {
    connection = listener;
    return () => {};
  },
  offline: {
    upsertMessages: async (...args: unknown[]) => void calls.push(['upsert', ...JSON.parse(JSON.stringify(args))]),
    commitTranscript: async (roomId: string) => void calls.push(['commit', roomId]),
    listBackfillRoomIds: async () => claims.shift() ?? [],
    copyRoom: async (roomId: string) => {
      calls.push(['copy', roomId]);
      if (roomId === 'broken') throw new Error('no');
    },
  },
});

const { rememberOfflineTranscript, rememberOfflineUpsert } = await import('./offline-replica');
const { useOfflineLibrarySync } = await import('./offline-library-sync');
const { renderHook } = await import('@testing-library/react');

beforeEach(() => {
  vi.useFakeTimers();
  calls.length = 0;
});
afterEach(() => void vi.useRealTimers());

test('all that a room hears within 400 ms reaches the host in one call', async () => {
  rememberOfflineUpsert('r', [message('m', 1, { thinking: 'hm' })], { agents: [agent('a')], hasMoreHistory: true });
  await vi.advanceTimersByTimeAsync(350);
  rememberOfflineUpsert('r', [message('m', 1, { content: 'new' })], { hasMoreByAgent: { a: true } });
  rememberOfflineUpsert('r', [], { hasMoreHistory: false, hasMoreByAgent: { b: false } });
  rememberOfflineUpsert('other', [message('o', 1)]);
  expect(calls).toEqual([]);
  await vi.advanceTimersByTimeAsync(50);
  expect(calls).toEqual([
    [
      'upsert',
      'r',
      [message('m', 1, { content: 'new', thinking: 'hm' })],
      { agents: [agent('a')], hasMoreHistory: false, hasMoreByAgent: { a: true, b: false } },
    ],
    ['upsert', 'other', [message('o', 1)], {}],
  ]);
});

test.each(['beforeunload', 'pagehide'])('what is pending goes out with %s', (event) => {
  rememberOfflineUpsert('r', [message('m', 1)]);
  window.dispatchEvent(new Event(event));
  expect(calls).toHaveLength(1);
});

test('a whole transcript follows what was noted before it', async () => {
  rememberOfflineUpsert('r', [message('m', 1)]);
  await rememberOfflineTranscript('r', [], { complete: true });
  expect(calls.map(([call]) => call)).toEqual(['upsert', 'commit']);
});

test('stale rooms are copied one after the other while the server is there', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { unmount } = renderHook(() => useOfflineLibrarySync(true));
  claims.push(['a'], ['broken'], ['late'], ['never']);
  await vi.advanceTimersByTimeAsync(1000);
  rememberOfflineUpsert('a', [message('m', 1)]);
  await vi.advanceTimersByTimeAsync(500 + 2500 + 19_000);
  expect(calls.map(([call, roomId]) => `${call} ${roomId}`)).toEqual(['upsert a', 'copy a', 'copy broken']);
  connection('offline');
  await vi.advanceTimersByTimeAsync(1000 + 8000);
  expect(claims).toEqual([['late'], ['never']]);
  connection('online');
  await vi.advanceTimersByTimeAsync(8000);
  expect(calls.at(-1)).toEqual(['copy', 'late']);
  unmount();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(claims).toEqual([['never']]);
});
