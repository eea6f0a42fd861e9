// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DesktopBootstrap, HubConnectionState, TranscriptCommitOptions } from '../../common/desktop';
import { installDesktop } from '../testing/desktop';
import { agent, message } from '../testing/room-server';

const calls: unknown[][] = [];
const claims: string[][] = [];
/** Whether the host still has the last copy. */
let confirms = true;
let connection: (state: HubConnectionState) => void = () => {};
installDesktop({
  bootstrap: async () => ({ connection: 'online' }) as DesktopBootstrap,
  onConnection: (listener: typeof connection) => {
    connection = listener;
    return () => {};
  },
  offline: {
    upsertMessages: async (...args: unknown[]) => void calls.push(['upsert', ...JSON.parse(JSON.stringify(args))]),
    commitTranscript: async (
      roomId: string,
      messages: unknown[],
      { complete, isUnchanged }: TranscriptCommitOptions,
    ) => {
      calls.push(isUnchanged ? ['confirm', roomId] : ['commit', roomId, messages.length, complete]);
      return !isUnchanged || confirms;
    },
    listBackfillRoomIds: vi.fn(async () => claims.shift() ?? []),
  },
});
const exportIfChanged = vi.hoisted(() => vi.fn());
vi.mock('./room-files', () => ({ exportIfChanged }));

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

test('copies stale rooms one after the other while the server is there', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const answerWith = (count: number) =>
    exportIfChanged.mockResolvedValueOnce({ messages: Array(count).fill(message('m', 1)), room: { agents: [] } });
  const { unmount } = renderHook(() => useOfflineLibrarySync(true));
  claims.push(['short'], ['long'], ['broken'], ['late']);
  answerWith(1999);
  answerWith(2000);
  exportIfChanged.mockRejectedValueOnce(new Error('no'));
  await vi.advanceTimersByTimeAsync(1500 + 2500);
  expect(calls).toEqual([
    ['commit', 'short', 1999, true],
    ['commit', 'long', 2000, false],
  ]);

  await vi.advanceTimersByTimeAsync(2500);
  expect(claims).toEqual([['late']]);
  connection('offline');
  await vi.advanceTimersByTimeAsync(20_000 + 8000);
  expect(claims).toEqual([['late']]);
  connection('online');
  // An export that is under way when the window's frame goes is not stored.
  exportIfChanged.mockImplementationOnce(async () => {
    unmount();
    return { messages: [], room: { agents: [] } };
  });
  await vi.advanceTimersByTimeAsync(8000);
  expect(claims).toEqual([]);
  expect(calls).toHaveLength(2);
});

test('a transcript that has not changed is not copied again, as long as the host has its copy', async () => {
  const { unmount } = renderHook(() => useOfflineLibrarySync(true));
  claims.push(['r'], ['r'], ['r'], ['r']);
  exportIfChanged.mockImplementation(async (_, tag) =>
    tag ? null : { messages: [], room: { agents: [] }, tag: '"1"' },
  );
  await vi.advanceTimersByTimeAsync(1500 + 2500);
  confirms = false;
  await vi.advanceTimersByTimeAsync(2 * 2500);
  const copy = ['commit', 'r', 0, true];
  expect(calls).toEqual([copy, ['confirm', 'r'], ['confirm', 'r'], copy]);
  unmount();
});
