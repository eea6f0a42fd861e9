import { useContext, useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { TabNavContext } from '../../api/tab-nav';
import { useHardNavigate } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { reloadOrgs } from '../../state/orgs-store';
import { type LiveRoom, liveRoom, type OnKicked } from './live-room';
import type { RoomSocketState } from './room-state';

/**
 * Keeps a room live while the caller shows it. The answer stays the same, so it redraws nothing; read the room's state
 * with `useRoomState`. Who is put out of the room lands on the dashboard, unless `onKicked` takes care of it.
 */
export function useSocket(roomId: string, name: string, { onKicked }: { onKicked?: OnKicked } = {}): LiveRoom {
  const { isSignedIn } = useAuth();
  const hardNavigate = useHardNavigate();
  const leave = useEffectEvent((reason?: string) => {
    // The whole team may be lost with the room. The list shows its own failure.
    reloadOrgs().catch(() => {});
    if (!onKicked || onKicked(reason) === false)
      hardNavigate(`/dashboard?notice=${encodeURIComponent(reason || 'Left session')}`);
  });
  const room = liveRoom(roomId);
  const { tabId, reloadKey } = useContext(TabNavContext) ?? {};
  useEffect(() => {
    if (roomId && name && isSignedIn) return room.enter(name, (reason) => leave(reason), { tabId, reloadKey });
  }, [room, roomId, name, isSignedIn, tabId, reloadKey]);
  return room;
}

/** Redraws the caller only when that part of the room's state is another one; `select` must not build anything new. */
export function useRoomState<T>(room: LiveRoom, select: (state: RoomSocketState) => T): T {
  return useSyncExternalStore(room.subscribe, () => select(room.getState()));
}
