// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import { BROADCAST_KEY, readBroadcastEnabled, readRoomViewPrefs, roomViewKey, writeRoomViewPrefs } from './view-prefs';

beforeEach(() => localStorage.clear());

test('only what makes sense is read back', () => {
  const stored = { viewMode: 'grid', visibleIds: [1, 'a'], selectedAgentId: 7, chatFilterAgentId: null };
  localStorage.setItem(roomViewKey('r'), JSON.stringify(stored));
  expect(readRoomViewPrefs('r')).toEqual({ visibleIds: ['a'], chatFilterAgentId: null });
  for (const broken of ['{', '[]', 'null', '3']) {
    localStorage.setItem(roomViewKey('r'), broken);
    expect(readRoomViewPrefs('r')).toEqual({});
  }
  writeRoomViewPrefs('r', { viewMode: 'tabs', selectedAgentId: 'a' });
  expect(readRoomViewPrefs('r')).toEqual({ viewMode: 'tabs', selectedAgentId: 'a' });
});

test('writing to all agents is on until it is turned off', () => {
  expect(readBroadcastEnabled()).toBe(true);
  localStorage.setItem(BROADCAST_KEY, 'true');
  expect(readBroadcastEnabled()).toBe(false);
  vi.spyOn(Storage.prototype, 'getItem').mockImplementation(() => {
    throw new Error('No storage');
  });
  expect(readBroadcastEnabled()).toBe(true);
  expect(readRoomViewPrefs('other')).toEqual({});
});
