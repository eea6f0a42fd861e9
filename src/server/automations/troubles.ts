import { DAY_MS } from '../../common/durations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hasNotice } from '../notices/notice';
import { notify } from '../notices/notify';
import { roleIn } from '../workspaces/workspace-of';
import { addActivity } from './activity';
import { type AutomationRow, automationById, placeOf } from './automation';
import { NOTED, TOLD, type TriggerRow, triggerById, triggersOf, updateTrigger } from './trigger';

/** Tells whoever relies on an automation that it doesn't do what they set up; of one subject once a day. */
export function notifyOfTrouble(
  ctx: ServerContext,
  automation: AutomationRow,
  { tab, ...notice }: { title: string; body: string; tab: string; subjectId?: string },
): void {
  if (notice.subjectId && hasNotice(ctx.db, notice.subjectId, Date.now() - DAY_MS)) return;
  const { org_id, owner_id, actor_id } = automation;
  const people = [owner_id, actor_id].filter((person) => roleIn(ctx.db, org_id, person));
  const href = placeOf(automation, { tab });
  notify(ctx, people, { ...notice, kind: 'automation_failed', href, orgId: org_id });
}

/** Notes why a trigger can't start runs. Said once, until it has gone well again. */
export function noteTrouble(ctx: ServerContext, triggerId: string, why: string, { mayPass = false } = {}): void {
  const { db } = ctx;
  const trigger = triggerById(db, triggerId);
  const automation = trigger && automationById(db, trigger.automation_id);
  if (!automation) return;
  if (trigger.is_failing === 0) addActivity(db, automation.id, 'trigger_failed', why);
  updateTrigger(db, triggerId, { failure: why, is_failing: Math.max(trigger.is_failing, mayPass ? NOTED : TOLD) });
  if (mayPass || trigger.is_failing === TOLD) return;
  // Such as a token that several of its triggers need.
  const isKnown = triggersOf(db, automation.id).some(
    ({ id, enabled, is_failing, failure }) =>
      id !== triggerId && enabled === 1 && is_failing === TOLD && failure === why,
  );
  if (isKnown) return;
  const what = automation.notification_only ? 'alerts nobody at the moment' : 'doesn’t start at the moment';
  notifyOfTrouble(ctx, automation, { title: `${automation.name} ${what}`, body: why, tab: 'triggers' });
}

export const clearTrouble = (db: Database, { id }: TriggerRow) =>
  updateTrigger(db, id, { is_failing: 0, failure: null });
