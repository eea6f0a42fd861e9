import type { ServerContext } from '../core/app';
import { putRow } from '../core/insert-row';
import { closeSockets } from '../core/server';
import { transaction } from '../core/transaction';
import { endWorkspace } from './clearing';
import { revokeInvitesBy } from './invites';

/** The socket room of everyone who listens to a workspace, and the one of a single member's connections. */
export const workspaceRoom = (orgId: string) => `org:${orgId}`;
export const memberRoom = (orgId: string, personId: string) => `org:${orgId}:${personId}`;

/** Ends a membership with all that hangs on it. Only a newer invite brings the person back. */
export function removeMember(ctx: ServerContext, orgId: string, personId: string): void {
  transaction(ctx, () => {
    ctx.db.prepare('DELETE FROM members WHERE org_id = ? AND person_id = ?').run(orgId, personId);
    putRow(ctx.db, 'removals', { org_id: orgId, person_id: personId, at: Date.now() });
    revokeInvitesBy(ctx.db, orgId, personId);
    ctx.events.emit('member-gone', orgId, personId);
  });
  closeSockets(ctx.io, memberRoom(orgId, personId));
}

/** It is gone at once; what years have piled up in it, which may be gigabytes, goes bit by bit. */
export function deleteWorkspace(ctx: ServerContext, orgId: string): void {
  endWorkspace(ctx, orgId, () => ctx.events.emit('workspace-ending', orgId));
  closeSockets(ctx.io, workspaceRoom(orgId));
}
