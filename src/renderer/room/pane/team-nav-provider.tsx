import { type ReactNode, useMemo } from 'react';
import { isPersonalWorkspace } from '../../../common/workspaces';
import { reloadOrgs, useOrgsError } from '../../state/orgs-store';
import { scopeOf } from '../../state/scope-of';
import { useSelectWorkspaceOnce } from '../../state/use-select-workspace-once';
import { useRoomContext } from '../context/room-context';
import { useRoomEvent } from '../context/use-live-resource';
import { useDmInbox } from '../dms/use-dm-inbox';
import { TeamNavCtx, useOwnWorkspaceId } from '../spaces/team-nav';
import { useRoomSpaces } from '../spaces/use-room-spaces';

/** Gives an open room its list of spaces and the direct messages of its team. */
export function TeamNavProvider({ children }: { children: ReactNode }) {
  const { roomId, userId } = useRoomContext();
  const orgId = useOwnWorkspaceId();
  // Only the list of workspaces tells a guest from a member. It shows its own failure.
  const orgsError = useOrgsError();
  useRoomEvent('room-snapshot', () => orgsError && reloadOrgs().catch(() => {}));
  // Whatever led here, a notice too. A guest finds the room in the list of their personal workspace.
  useSelectWorkspaceOnce(scopeOf(orgId));
  const dmOrgId = isPersonalWorkspace(orgId) ? null : orgId;
  const spaces = useRoomSpaces(roomId);
  const dm = useDmInbox(dmOrgId, userId);
  const value = useMemo(() => ({ spaces, dm, dmOrgId, userId }), [spaces, dm, dmOrgId, userId]);
  return <TeamNavCtx value={value}>{children}</TeamNavCtx>;
}
