/*
 * Supplies the workspace's part of the shared invite page: the path, what the page says about the
 * workspace, how to join and what to do next.
 */
import { serveInvitePage } from '../accounts/invite-page';
import type { App, Workshop } from '../core/app';
import { inviteByCode, joinByInvite } from './join';

/** What an invite link to a workspace shows in a browser. */
export function registerInvitePage(site: App, shop: Workshop): void {
  const { db } = shop;
  serveInvitePage(site, shop, {
    path: '/org-invite',
    about(code) {
      // An unknown code ends in the not-found error of inviteByCode, before this query runs. A
      // used one still shows the page, as `used_by` isn't looked at here.
      const org = db
        .prepare<[string], { name: string; picture_id: string | null; members: number }>(
          'SELECT name, picture_id, (SELECT count(*) FROM members WHERE org_id = id) AS members FROM orgs WHERE id = ?',
        )
        .get(inviteByCode(db, code).org_id)!;
      const there = org.members === 1 ? '1 person is' : `${org.members} people are`;
      return {
        name: org.name,
        pictureId: org.picture_id,
        line: `You’re invited to work together in Nuvra. ${there} there already.`,
      };
    },
    join: (personId, code) => joinByInvite(db, personId, code),
    next: (name) => `Open the Nuvra app and choose ${name} at the top of the sidebar.`,
  });
}
