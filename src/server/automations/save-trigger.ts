import { isDeepStrictEqual } from 'node:util';
import type { TriggerInput, TriggerPatch } from '../../common/api/automations';
import { MAX_AUTOMATION_TRIGGERS } from '../../common/automations';
import type { Person, ServerContext } from '../core/app';
import { requireUnchanged } from '../core/edited-from';
import { badInput, notFound } from '../core/failure';
import { transaction } from '../core/transaction';
import { addActivity } from './activity';
import { type AutomationRow, automationById } from './automation';
import { pollOnce } from './feeds';
import { loadRecurrence } from './recurrence';
import { requireConnection } from './rights';
import { actAs } from './save';
import {
  armTriggers,
  checkTrigger,
  deleteTrigger,
  insertTrigger,
  settingsOf,
  type TriggerRow,
  type TriggerSettings,
  triggerById,
  triggerRecord,
  triggersOf,
  updateTrigger,
} from './trigger';

// Schedules must be loaded for whatever can switch one on.

const asksTheSame = (a: TriggerPatch, b: TriggerPatch) =>
  a.connectionId === b.connectionId &&
  a.triggerSlug === b.triggerSlug &&
  isDeepStrictEqual(a.triggerConfig, b.triggerConfig);

/** Asks the service for the events of a trigger before it is saved: a mistyped repository is refused then and there. */
export async function requireEvents(
  ctx: ServerContext,
  person: Person,
  orgId: string,
  wanted: TriggerPatch,
  before?: TriggerRow,
): Promise<void> {
  await loadRecurrence();
  const { enabled = before?.enabled !== 0, ...changes } = wanted;
  const held = before && settingsOf(before);
  const merged = { ...held, ...changes };
  if (merged.kind !== 'composio_event' || !enabled) return;
  const isHeard = held?.kind === 'composio_event' && before?.enabled === 1 && asksTheSame(held, merged);
  if (isHeard) return;
  const settings = checkTrigger(ctx, person, orgId, merged);
  if (settings.kind === 'composio_event') await pollOnce(ctx, settings);
}

export function addTrigger(ctx: ServerContext, person: Person, automation: AutomationRow, wanted: TriggerInput): void {
  const { db } = ctx;
  if (triggersOf(db, automation.id).length >= MAX_AUTOMATION_TRIGGERS) {
    throw badInput(`An automation may have ${MAX_AUTOMATION_TRIGGERS} triggers at most.`);
  }
  const settings = checkTrigger(ctx, person, automation.org_id, wanted);
  transaction(ctx, () => {
    insertTrigger(db, automation.id, settings, wanted.enabled);
    addActivity(db, automation.id, 'trigger_added', `${person.name} added a trigger.`);
    if (settings.kind !== 'manual') actAs(ctx, person, automation);
    armTriggers(ctx, automation);
  });
}

const timesOf = (settings: TriggerSettings) => settings.kind === 'schedule' && `${settings.rrule} ${settings.timezone}`;

function changeTriggerSettings(
  ctx: ServerContext,
  person: Person,
  automation: AutomationRow,
  trigger: TriggerRow,
  wanted: TriggerPatch,
) {
  const before = settingsOf(trigger);
  if (isDeepStrictEqual({ ...before, ...wanted }, before)) return false;
  const settings = checkTrigger(ctx, person, automation.org_id, { ...before, ...wanted });
  if (!updateTrigger(ctx.db, trigger.id, { settings: JSON.stringify(settings) })) return false;
  if (timesOf(settings) !== timesOf(before))
    updateTrigger(ctx.db, trigger.id, { anchor_at: Date.now(), next_run_at: null });
  actAs(ctx, person, automation);
  return true;
}

export function changeTrigger(
  ctx: ServerContext,
  person: Person,
  automation: AutomationRow,
  id: string,
  patch: TriggerPatch,
) {
  const { db } = ctx;
  const trigger = triggerById(db, id);
  if (trigger?.automation_id !== automation.id) throw notFound('That trigger doesn’t exist any more.');
  const { editedFrom, enabled = trigger.enabled === 1, ...changes } = patch;
  requireUnchanged(triggerRecord(trigger), editedFrom);
  // An older app names the whole event, but leaves out the key that was emptied.
  const wanted = { ...(!editedFrom && changes.triggerSlug !== undefined && { concurrencyKey: '' }), ...changes };
  transaction(ctx, () => {
    const isChanged = Object.keys(wanted).length > 0 && changeTriggerSettings(ctx, person, automation, trigger, wanted);
    const settings = settingsOf(triggerById(db, id)!);
    const isSwitched = updateTrigger(db, id, { enabled: +enabled });
    if (!isChanged && !isSwitched) return;
    if (enabled && settings.kind === 'composio_event') {
      const { actor_id, org_id } = automationById(db, automation.id)!;
      requireConnection(db, { id: actor_id }, org_id, settings.connectionId);
    }
    const what = isChanged ? 'changed a trigger' : `switched a trigger ${enabled ? 'on' : 'off'}`;
    addActivity(db, automation.id, 'trigger_updated', `${person.name} ${what}.`);
    armTriggers(ctx, automation);
  });
}

export function removeTrigger(ctx: ServerContext, person: Person, automation: AutomationRow, id: string): void {
  if (triggerById(ctx.db, id)?.automation_id !== automation.id) return;
  transaction(ctx, () => {
    deleteTrigger(ctx.db, id);
    addActivity(ctx.db, automation.id, 'trigger_removed', `${person.name} removed a trigger.`);
  });
}
