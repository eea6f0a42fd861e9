import type { RoomListItem } from '../../common/rooms';
import { fetchRooms } from '../api/rooms';
import { createLoadFor, failureText } from '../lib/resource';
import { createStore, useStore } from '../lib/store';

export interface SessionsState {
  /** Whose sessions these are; null until one was asked for. */
  orgId: string | null;
  /** As the last good answer listed them. */
  rooms: RoomListItem[];
  /** The sentence of the last load when it failed, else "". */
  error: string;
}

const NONE: SessionsState = { orgId: null, rooms: [], error: '' };
const sessions = createStore(NONE);
const loadFor = createLoadFor((orgId) => orgId === sessions.get().orgId);

/** The sessions of the selected workspace, one list for the window. */
export const useSessions = (): SessionsState => useStore(sessions, (all) => all);

/** Loads a workspace's sessions. Those of the former one are gone at once, a failure keeps the list that there is. */
export async function refreshSessions(orgId: string): Promise<void> {
  if (sessions.get().orgId !== orgId) sessions.set({ ...NONE, orgId });
  try {
    await loadFor(
      orgId,
      () => fetchRooms({ orgId, withoutArchived: true }),
      (rooms) => sessions.set({ orgId, rooms, error: '' }),
    );
  } catch (error) {
    sessions.set({ ...sessions.get(), error: failureText(error) });
    throw error;
  }
}

/** With another person the list starts over. */
export const clearSessions = (): void => sessions.set(NONE);
