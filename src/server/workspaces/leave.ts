import type { Workshop } from '../core/app';
import { closeSockets } from '../core/server';
import { keepTogether } from '../core/transaction';

/** The socket room of everyone who listens to a workspace, and the one of a single member's connections. */
export const workspaceRoom = (orgId: string) => `org:${orgId}`;
export const memberRoom = (orgId: string, personId: string) => `org:${orgId}:${personId}`;

/** Ends a membership with all that hangs on it. Only a newer invite brings the person back. */
export function removeMember(shop: Workshop, orgId: string, personId: string): void {
  keepTogether(shop, () => {
    shop.db.prepare('DELETE FROM members WHERE org_id = ? AND person_id = ?').run(orgId, personId);
    shop.db
      .prepare('INSERT OR REPLACE INTO removals (org_id, person_id, at) VALUES (?, ?, ?)')
      .run(orgId, personId, Date.now());
    shop.events.emit('member-gone', orgId, personId);
  });
  closeSockets(shop.io, memberRoom(orgId, personId));
}

export function deleteWorkspace(shop: Workshop, orgId: string): void {
  keepTogether(shop, () => {
    shop.events.emit('workspace-ending', orgId);
    shop.db.prepare('DELETE FROM pictures WHERE id = (SELECT picture_id FROM orgs WHERE id = ?)').run(orgId);
    shop.db.prepare('DELETE FROM orgs WHERE id = ?').run(orgId);
  });
  closeSockets(shop.io, workspaceRoom(orgId));
}
