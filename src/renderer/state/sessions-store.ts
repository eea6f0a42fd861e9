import type { RoomListItem } from '../../common/rooms';
import { fetchRooms } from '../api/rooms';
import { keepUnchanged } from '../lib/keep-unchanged';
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

/** How long an answer counts as just given. */
const FRESH_MS = 2000;
/** The last list of a screen that shows the archived ones too. */
let whole: { scope: string; rooms: Promise<RoomListItem[]>; freshUntil: number } | null = null;

/** All sessions of a workspace, for a screen. */
export function fetchAllSessions(scope: string): Promise<RoomListItem[]> {
  const asked = { scope, rooms: fetchRooms({ orgId: scope }), freshUntil: Number.POSITIVE_INFINITY };
  const settle = () => {
    asked.freshUntil = Date.now() + FRESH_MS;
  };
  asked.rooms.then(settle, settle);
  whole = asked;
  return asked.rooms;
}

/** Sessions that aren't archived. A whole list that is on its way, or came just now, isn't asked for a second time. */
async function fetchSessions(scope: string): Promise<RoomListItem[]> {
  if (whole?.scope !== scope || Date.now() > whole.freshUntil) {
    return fetchRooms({ orgId: scope, withoutArchived: true });
  }
  const rooms = (await whole.rooms).filter(({ status }) => status !== 'archived');
  return keepUnchanged(sessions.get().rooms, rooms);
}

/**
 * Loads a workspace's sessions, which the screens know by its `scope`. Those of the former one are gone at once, a
 * failure keeps the list that there is.
 */
export async function refreshSessions(orgId: string, scope = orgId): Promise<void> {
  if (sessions.get().orgId !== orgId) sessions.set({ ...NONE, orgId });
  try {
    await loadFor(
      orgId,
      () => fetchSessions(scope),
      (rooms) => sessions.set({ orgId, rooms, error: '' }),
    );
  } catch (error) {
    sessions.set({ ...sessions.get(), error: failureText(error) });
    throw error;
  }
}

/** With another person the list starts over. */
export function clearSessions(): void {
  whole = null;
  sessions.set(NONE);
}
