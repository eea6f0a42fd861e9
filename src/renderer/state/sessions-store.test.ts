// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { RoomListItem } from '../../common/rooms';
import { installDesktop } from '../testing/desktop';

installDesktop();
const fetchRooms = vi.hoisted(() => vi.fn());
vi.mock('../api/rooms', () => ({ fetchRooms }));
const { clearSessions, refreshSessions, useSessions } = await import('./sessions-store');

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
