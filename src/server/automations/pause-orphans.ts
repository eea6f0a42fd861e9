import { isOpenDraft } from '../../common/automations';
import { nameSome } from '../../common/names';
import { personById } from '../accounts/people';
import type { ServerContext } from '../core/app';
import { listIn, notify } from '../notices/notify';
import { isManager, membersOf } from '../workspaces/workspace-of';
import { addActivity } from './activity';
import { type AutomationRow, automationsIn, placeOf, rulesPath, updateAutomation } from './automation';
import { unsentDraftsIn } from './drafts';
import { seesRun } from './rights';
import { settingsOfRun } from './run';
import { cancelRuns } from './transitions';
import { armTriggers } from './trigger';

/** Tells those who can resume them, each once: their owners, or whoever manages the workspace where those have left. */
function notifyOfPaused(
  ctx: ServerContext,
  orgId: string,
  leaverId: string,
  paused: AutomationRow[],
  { what, href }: { what: string; href: string },
): void {
  const members = membersOf(ctx, orgId);
  const leaver = personById(ctx.db, leaverId)?.name ?? 'Somebody';
  for (const member of members) {
    const theirs = paused.filter(({ owner_id }) =>
      members.some(({ userId }) => userId === owner_id) ? owner_id === member.userId : isManager(member),
    );
    const [first] = theirs;
    if (!first) continue;
    const isOne = theirs.length === 1;
    const named = theirs.map(({ name }) => `“${name}”`);
    notify(ctx, [member.userId], {
      kind: 'automation_failed',
      title: isOne ? `${first.name} is paused` : `${theirs.length} ${what} are paused`,
      body: isOne
        ? `${leaver} has left the workspace. Whoever resumes it becomes its owner.`
        : `${leaver} has left the workspace. Whoever resumes one becomes its owner: ${nameSome(named)}.`,
      href: isOne ? placeOf(first) : href,
      orgId,
    });
  }
}

/** Tells the admins what was drafted in a leaver's name. With the leaver's accounts gone, it can only be copied. */
export function notifyOfUnsent(ctx: ServerContext, orgId: string, leaverId: string): void {
  const { db } = ctx;
  const drafts = unsentDraftsIn(db, orgId).filter((each) => each.person_id === leaverId && isOpenDraft(each));
  const leaver = personById(db, leaverId)?.name ?? 'Somebody';
  for (const { userId } of membersOf(ctx, orgId).filter(isManager)) {
    const seen = drafts.filter((draft) => seesRun(db, { id: userId }, draft));
    const from = automationsIn(db, orgId).filter(({ id }) => seen.some((draft) => draft.automation_id === id));
    if (from.length === 0) continue;
    notify(ctx, [userId], {
      kind: 'review',
      title: `${leaver} left ${seen.length === 1 ? 'a draft that was' : `${seen.length} drafts that were`} never sent`,
      body: `What it says can still be copied, in ${nameSome(from.map(({ name }) => `“${name}”`))}.`,
      href: from.length === 1 ? placeOf(from[0]!, { tab: 'drafts' }) : listIn(orgId, '/automations'),
      orgId,
    });
  }
}

/** Nothing goes on in the name of somebody who has left. */
export function pauseAutomationsOf(ctx: ServerContext, orgId: string, personId: string): void {
  const why = 'Its owner, or whoever its runs act as, has left the workspace.';
  const paused: AutomationRow[] = [];
  for (const automation of automationsIn(ctx.db, orgId)) {
    const { id, owner_id, actor_id } = automation;
    const isTheirs = owner_id === personId || actor_id === personId;
    cancelRuns(ctx, id, why, (run) => isTheirs || (run.settings !== null && settingsOfRun(run).actor_id === personId));
    if (!isTheirs) continue;
    if (automation.enabled) paused.push(automation);
    updateAutomation(ctx.db, id, { enabled: 0, is_orphaned: 1 });
    armTriggers(ctx, { id, enabled: 0 });
    addActivity(ctx.db, id, 'paused', `${why} Whoever resumes it becomes its owner.`);
  }
  const [rules, others] = [1, 0].map((kind) => paused.filter((each) => each.notification_only === kind));
  notifyOfPaused(ctx, orgId, personId, others!, { what: 'automations', href: listIn(orgId, '/automations') });
  notifyOfPaused(ctx, orgId, personId, rules!, { what: 'alert rules', href: rulesPath(orgId) });
}
