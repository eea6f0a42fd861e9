// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { RoomListItem } from '../../common/rooms';
import { installDesktop } from '../testing/desktop';

installDesktop();
const fetchRooms = vi.hoisted(() => vi.fn());
vi.mock('../api/rooms', () => ({ fetchRooms }));
const { clearSessions, fetchAllSessions, refreshSessions, useSessions } = await import('./sessions-store');

const sessions = () => {
  const { result, unmount } = renderHook(useSessions);
  unmount();
  return { ...result.current, rooms: result.current.rooms.map(({ id }) => id) };
};
const rooms = (...ids: string[]) => ids.map((id) => ({ id }) as RoomListItem);

test('a failure keeps the workspace’s list and says what went wrong', async () => {
  fetchRooms.mockResolvedValueOnce(rooms('r1'));
  await refreshSessions('a');
  fetchRooms.mockRejectedValueOnce(new Error('Failed to fetch rooms'));
  await expect(refreshSessions('a')).rejects.toThrow('Failed to fetch rooms');
  expect(sessions()).toEqual({ orgId: 'a', rooms: ['r1'], error: 'Failed to fetch rooms' });
});

test('another workspace never shows the sessions of the former one', async () => {
  let answer!: (rooms: RoomListItem[]) => void;
  fetchRooms.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const late = refreshSessions('a');
  fetchRooms.mockRejectedValueOnce(new Error('Failed to fetch rooms'));
  const failing = refreshSessions('b');
  expect(sessions()).toEqual({ orgId: 'b', rooms: [], error: '' });
  await expect(failing).rejects.toThrow();
  answer(rooms('r1'));
  await late;
  expect(sessions()).toEqual({ orgId: 'b', rooms: [], error: 'Failed to fetch rooms' });

  clearSessions();
  expect(sessions()).toEqual({ orgId: null, rooms: [], error: '' });
});

test('a screen’s whole list serves the frame too while it is new, unless somebody else has signed in', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  fetchRooms.mockReset().mockResolvedValue([{ id: 'old', status: 'archived' }, ...rooms('r1')]);
  const listed = fetchAllSessions('personal');
  await refreshSessions('home', 'personal');
  expect(await listed).toHaveLength(2);
  expect(sessions()).toEqual({ orgId: 'home', rooms: ['r1'], error: '' });
  expect(fetchRooms).toHaveBeenCalledTimes(1);

  await refreshSessions('a');
  expect(fetchRooms).toHaveBeenLastCalledWith({ orgId: 'a', withoutArchived: true });
  vi.setSystemTime(Date.now() + 5000);
  await refreshSessions('home', 'personal');
  expect(fetchRooms).toHaveBeenCalledTimes(3);
  void fetchAllSessions('personal');
  clearSessions();
  await refreshSessions('home', 'personal');
  expect(fetchRooms).toHaveBeenCalledTimes(5);
  vi.useRealTimers();
});
