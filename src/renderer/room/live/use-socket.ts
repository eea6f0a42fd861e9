import { useContext, useEffect, useEffectEvent, useState } from 'react';
import { TabNavContext } from '../../api/tab-nav';
import { useHardNavigate } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { reloadOrgs } from '../../state/orgs-store';
import { type LiveRoom, liveRoom, type OnKicked } from './live-room';

/**
 * Keeps a room live while the caller shows it. The answer stays the same, so it redraws nothing. Who is put out of the room
 * lands on the dashboard, unless `onKicked` takes care of it.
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
  useState(room.expect);
  const { tabId, reloadKey } = useContext(TabNavContext) ?? {};
  useEffect(() => {
    if (roomId && name && isSignedIn) return room.enter(name, (reason) => leave(reason), { tabId, reloadKey });
  }, [room, roomId, name, isSignedIn, tabId, reloadKey]);
  return room;
}
