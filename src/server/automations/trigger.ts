import type { TriggerPatch } from '../../common/api/automations';
import type { AutomationTrigger, EventFilter, MisfirePolicy } from '../../common/automations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput } from '../core/failure';
import { newId } from '../core/secrets';
import { updateRow } from '../core/update-row';
import type { AutomationRow } from './automation';
import { neverComes, plainRule, readSchedule, type Schedule } from './recurrence';
import { requireConnection } from './rights';
import { checkedSettings, eventTypeOf } from './sources/catalog';
import { wakeClock } from './wake';

export interface ScheduleSettings {
  kind: 'schedule';
  rrule: string;
  timezone: string;
  misfirePolicy: MisfirePolicy;
}

export interface EventSettings {
  kind: 'composio_event';
  connectionId: string;
  triggerSlug: string;
  triggerConfig: Record<string, string>;
  concurrencyKey: string;
  eventFilter: EventFilter;
}

export type TriggerSettings = { kind: 'manual' } | ScheduleSettings | EventSettings;

export interface TriggerRow {
  id: string;
  automation_id: string;
  enabled: number;
  settings: string;
  anchor_at: number;
  next_run_at: number | null;
  feed_id: string | null;
  is_listening: number;
  /** A first trouble that may pass by itself is only `NOTED`. */
  is_failing: number;
  failure: string | null;
  held_count: number;
  held_event: string | null;
  last_fired_at: number | null;
}

/** Of `is_failing`: whether its automation's owner has heard of it. */
export const [NOTED, TOLD] = [1, 2];

export const settingsOf = <T extends TriggerSettings = TriggerSettings>({ settings }: TriggerRow): T =>
  JSON.parse(settings);

/** Of a schedule. */
export function zoneOf(trigger: TriggerRow): string | undefined {
  const settings = settingsOf(trigger);
  return settings.kind === 'schedule' ? settings.timezone : undefined;
}

export const triggerById = (db: Database, id: string) =>
  db.prepare<[string], TriggerRow>('SELECT * FROM automation_triggers WHERE id = ?').get(id);

export const triggersOf = (db: Database, automationId: string) =>
  db
    .prepare<[string], TriggerRow>('SELECT * FROM automation_triggers WHERE automation_id = ? ORDER BY rowid')
    .all(automationId);

export const insertTrigger = (db: Database, automationId: string, settings: TriggerSettings, enabled = true) =>
  db
    .prepare('INSERT INTO automation_triggers (id, automation_id, enabled, settings, anchor_at) VALUES (?, ?, ?, ?, ?)')
    .run(newId('trg_'), automationId, +enabled, JSON.stringify(settings), Date.now());

export const updateTrigger = (db: Database, id: string, changes: Partial<TriggerRow>) =>
  updateRow(db, 'automation_triggers', id, changes);

export const deleteTrigger = (db: Database, id: string) =>
  db.prepare('DELETE FROM automation_triggers WHERE id = ?').run(id);

export function triggerRecord(row: TriggerRow): AutomationTrigger {
  const settings = settingsOf(row);
  const { id, enabled, next_run_at: nextRunAt, last_fired_at: lastFiredAt } = row;
  const record = {
    id,
    kind: settings.kind,
    enabled: enabled === 1,
    config: {},
    nextRunAt,
    lastFiredAt,
    // What may pass by itself alarms nobody.
    ...(row.is_failing === TOLD && row.failure && { failure: row.failure }),
  };
  if (settings.kind === 'manual') return record;
  if (settings.kind === 'schedule') {
    const { rrule: scheduleRrule, timezone: scheduleTimezone, misfirePolicy } = settings;
    return { ...record, config: { scheduleAnchorAt: row.anchor_at }, scheduleRrule, scheduleTimezone, misfirePolicy };
  }
  const { connectionId, triggerSlug: composioTriggerSlug, triggerConfig, concurrencyKey, eventFilter } = settings;
  const config = { ...triggerConfig, ...(concurrencyKey && { concurrencyKey }) };
  return { ...record, config, connectionId, composioTriggerSlug, eventFilter };
}

/** Answers its first time after a moment. A time that came just when it was made is none of those that it counts. */
export const timesSince = (schedule: Schedule, madeAt: number) => readSchedule(schedule, madeAt + 1);

/** A trigger's settings as they are stored, or a sentence on what is wrong with them. Schedules must be loaded. */
export function checkTrigger(
  ctx: ServerContext,
  person: { id: string },
  orgId: string,
  wanted: TriggerPatch,
): TriggerSettings {
  if (wanted.kind === 'schedule') {
    const schedule = { rrule: plainRule(wanted.rrule ?? ''), timezone: wanted.timezone || 'UTC' };
    if (timesSince(schedule, Date.now())(Date.now()) === null) throw neverComes();
    return { kind: 'schedule', ...schedule, misfirePolicy: wanted.misfirePolicy ?? 'run_once' };
  }
  if (wanted.kind !== 'composio_event') return { kind: 'manual' };
  if (!wanted.connectionId) throw badInput('Choose the connection whose events start the automation.');
  const connection = requireConnection(ctx.db, person, orgId, wanted.connectionId);
  const type = eventTypeOf(ctx, connection, wanted.triggerSlug ?? '');
  const { all, any } = wanted.eventFilter ?? {};
  return {
    kind: 'composio_event',
    connectionId: connection.id,
    triggerSlug: type.slug,
    triggerConfig: checkedSettings(type, wanted.triggerConfig ?? {}),
    concurrencyKey: wanted.concurrencyKey ?? '',
    eventFilter: { ...(all?.length && { all }), ...(any?.length && { any }) },
  };
}

function feedFor(db: Database, { connectionId, triggerSlug, triggerConfig }: EventSettings): string {
  return db
    .prepare<unknown[], string>(
      `INSERT INTO automation_feeds (id, connection_id, slug, settings, next_look_at) VALUES (?, ?, ?, ?, 0)
       ON CONFLICT (connection_id, slug, settings) DO UPDATE SET slug = slug RETURNING id`,
    )
    .pluck()
    .get(newId('feed_'), connectionId, triggerSlug, JSON.stringify(triggerConfig))!;
}

/**
 * After any change: what is on gets its next time or its feed, and what is off loses them, so that nothing that passes
 * meanwhile counts as missed. Schedules must be loaded, unless the automation is off.
 */
export function armTriggers(ctx: ServerContext, automation: Pick<AutomationRow, 'id' | 'enabled'>): void {
  const { db } = ctx;
  for (const trigger of triggersOf(db, automation.id)) {
    const settings = automation.enabled && trigger.enabled ? settingsOf(trigger) : null;
    const next_run_at =
      settings?.kind === 'schedule'
        ? (trigger.next_run_at ?? timesSince(settings, trigger.anchor_at)(Date.now()))
        : null;
    const feed_id = settings?.kind === 'composio_event' ? feedFor(db, settings) : null;
    updateTrigger(db, trigger.id, { next_run_at });
    // One that is off keeps saying why. A schedule that is on could be read.
    if (feed_id === trigger.feed_id && (feed_id || !settings)) continue;
    const fresh = { is_listening: 0, is_failing: 0, failure: null, held_count: 0, held_event: null };
    updateTrigger(db, trigger.id, { feed_id, ...fresh });
    db.prepare('UPDATE automation_feeds SET next_look_at = 0 WHERE id = ?').run(feed_id);
  }
  wakeClock(ctx);
}
