import { serveInvitePage } from '../accounts/invite-page';
import type { App, ServerContext } from '../core/app';
import { inviteByCode, joinByInvite } from '../workspaces/join';
import { workspaceToJoin } from '../workspaces/workspace-of';

/** What an invite link to a workspace shows in a browser. */
export function registerInvitePage(site: App, ctx: ServerContext): void {
  const { db } = ctx;
  serveInvitePage(site, ctx, {
    path: '/org-invite',
    about(code) {
      const invite = inviteByCode(db, code);
      const { name, pictureId, memberCount } = workspaceToJoin(db, invite.org_id);
      const there = memberCount === 1 ? '1 person is' : `${memberCount} people are`;
      return {
        name,
        pictureId,
        isUsedUp: invite.used_by !== null,
        line: `You’re invited to work together in Nuvra. ${there} there already.`,
      };
    },
    join: (personId, code) => joinByInvite(ctx, personId, code),
    next: (name) => `Open the Nuvra app and choose ${name} at the top of the sidebar.`,
  });
}
