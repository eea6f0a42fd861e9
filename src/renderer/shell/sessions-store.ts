import { useSyncExternalStore } from 'react';
import type { RoomListItem } from '../../common/rooms';
import { fetchRooms } from '../api/rooms';
import { createLoadFor, failureText } from './latest';

export interface SessionsState {
  /** Whose sessions these are; null until one was asked for. */
  orgId: string | null;
  /** As the last good answer listed them. */
  rooms: RoomListItem[];
  /** The sentence of the last load when it failed, else "". */
  error: string;
}

let state: SessionsState = { orgId: null, rooms: [], error: '' };
const listeners = new Set<() => void>();
const loadFor = createLoadFor((orgId) => orgId === state.orgId);

function change(next: SessionsState): void {
  state = next;
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The sessions of the selected workspace, one list for the window. */
export const useSessions = (): SessionsState => useSyncExternalStore(subscribe, () => state);

/** Loads a workspace's sessions. Those of the former one are gone at once, a failure keeps the list that there is. */
export async function refreshSessions(orgId: string): Promise<void> {
  if (state.orgId !== orgId) change({ orgId, rooms: [], error: '' });
  try {
    await loadFor(
      orgId,
      () => fetchRooms({ orgId }),
      (rooms) => change({ orgId, rooms, error: '' }),
    );
  } catch (error) {
    change({ ...state, error: failureText(error) });
    throw error;
  }
}

/** With another person the list starts over. */
export const clearSessions = (): void => change({ orgId: null, rooms: [], error: '' });
