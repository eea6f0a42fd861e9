import { type ReactNode, useMemo } from 'react';
import { isPersonalWorkspace } from '../../../common/workspaces';
import { reloadOrgs, useOrgsError } from '../../state/orgs-store';
import { useRoomContext } from '../context/room-context';
import { useRoomEvent } from '../context/use-live-resource';
import { useDmInbox } from '../dms/use-dm-inbox';
import { TeamNavCtx, useOwnWorkspaceId } from '../spaces/team-nav';
import { useRoomSpaces } from '../spaces/use-room-spaces';

/** Gives an open room its list of spaces and the direct messages of its team. */
export function TeamNavProvider({ children }: { children: ReactNode }) {
  const { roomId, userId } = useRoomContext('roomId', 'userId');
  const orgId = useOwnWorkspaceId();
  // Only the list of workspaces tells a guest from a member. It shows its own failure.
  const orgsError = useOrgsError();
  useRoomEvent('room-snapshot', () => orgsError && reloadOrgs().catch(() => {}));
  const dmOrgId = isPersonalWorkspace(orgId) ? null : orgId;
  const spaces = useRoomSpaces(roomId);
  const dm = useDmInbox(dmOrgId, userId);
  const value = useMemo(() => ({ spaces, dm, dmOrgId, userId }), [spaces, dm, dmOrgId, userId]);
  return <TeamNavCtx value={value}>{children}</TeamNavCtx>;
}
