import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../common/durations';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { Failure, sentenceFor } from '../core/failure';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { connectionById } from '../integrations/connection';
import { automationById } from './automation';
import { noteLimit, runsLeft } from './daily-limit';
import { fillTemplate, type Payload, passesFilter } from './event-record';
import { requireConnection } from './rights';
import { eventTypeOf } from './sources/catalog';
import type { Item } from './sources/event-type';
import { cancelRuns, isQueued, queueRun } from './transitions';
import { type EventSettings, settingsOf, type TriggerRow, triggerById, updateTrigger } from './trigger';
import { clearTrouble, noteTrouble } from './troubles';
import { errands, pacer, reportFault, runErrand, wakeClock } from './wake';

const MAX_AT_ONCE = 8;
const REMEMBERED_MS = 90 * DAY_MS;
/** Of one transaction. */
const MAX_ITEMS_AT_ONCE = 10;
/** Some 15 minutes. */
const MAX_QUIET_FAILURES = 4;

/** A refusal, such as of a token, stays until somebody does something about it. */
const isLasting = (error: unknown) => error instanceof Failure && error.status < 500;

interface FeedRow {
  id: string;
  connection_id: string;
  slug: string;
  settings: string;
  place: string | null;
  failures: number;
  next_look_at: number;
}

const updateFeed = (db: Database, id: string, changes: Partial<FeedRow>) =>
  updateRow(db, 'automation_feeds', id, changes);

const triggersOn = (db: Database, feedId: string) =>
  db.prepare<[string], TriggerRow>('SELECT * FROM automation_triggers WHERE feed_id = ? ORDER BY rowid').all(feedId);

/** The feed's triggers whose runs act as somebody who may use its connection. */
function entitledTriggers(ctx: ServerContext, feed: FeedRow): TriggerRow[] {
  const { db } = ctx;
  return triggersOn(db, feed.id).filter((trigger) => {
    const { actor_id, org_id } = automationById(db, trigger.automation_id)!;
    try {
      return requireConnection(db, { id: actor_id }, org_id, feed.connection_id);
    } catch (error) {
      updateTrigger(db, trigger.id, { is_listening: 0 });
      noteTrouble(ctx, trigger.id, sentenceFor(error));
      return false;
    }
  });
}

/** Notes an item as seen, and says whether it is an event. */
function isEvent(db: Database, feedId: string, { id, isNews, state = '' }: Item): boolean {
  const before = db
    .prepare<string[], string>('SELECT state FROM automation_seen WHERE feed_id = ? AND item_id = ?')
    .pluck()
    .get(feedId, id);
  db.prepare('INSERT OR REPLACE INTO automation_seen VALUES (?, ?, ?, ?)').run(feedId, id, state, Date.now());
  return before === undefined ? isNews : before !== state;
}

/** Whether the event has started a run already: another trigger of the same automation may hear it too. */
const hasRun = (db: Database, automationId: string, event: Payload): boolean =>
  db
    .prepare(
      `SELECT 1 FROM (SELECT event FROM automation_runs WHERE automation_id = ? ORDER BY seq DESC LIMIT 100)
       WHERE event = ?`,
    )
    .get(automationId, JSON.stringify(event)) !== undefined;

function fire(ctx: ServerContext, trigger: TriggerRow, event: Payload): void {
  const { eventFilter, concurrencyKey: template } = settingsOf<EventSettings>(trigger);
  if (!passesFilter(event, eventFilter) || hasRun(ctx.db, trigger.automation_id, event)) return;
  const automation = automationById(ctx.db, trigger.automation_id)!;
  const concurrency_key = fillTemplate(template, event).trim().slice(0, 1000) || undefined;
  if (concurrency_key) {
    const why = 'A newer event with the same key took its place.';
    cancelRuns(ctx, automation.id, why, (run) => isQueued(run) && run.concurrency_key === concurrency_key);
  }
  const summary = String(event.summary);
  const left = runsLeft(ctx.db, automation);
  if (automation.notification_only && left <= 1) {
    updateTrigger(ctx.db, trigger.id, { held_count: trigger.held_count + 1, held_event: JSON.stringify(event) });
    // As many again may wait for the next day.
  } else if (left <= -automation.max_runs_per_day) noteLimit(ctx, automation, summary);
  else {
    const message = `An event came: ${summary.slice(0, 200)}`;
    queueRun(ctx, automation, { source: 'composio', message, trigger_id: trigger.id, event, concurrency_key });
  }
}

/** A rule runs no agent, so a flood doesn't silence it: beyond the limit one alert stands for all events of a poll. */
function sumUpHeld(ctx: ServerContext, { id, automation_id }: TriggerRow): void {
  const { held_count: count, held_event } = triggerById(ctx.db, id)!;
  if (count === 0 || held_event === null) return;
  const latest: Payload = JSON.parse(held_event);
  const more = `${count} more`;
  const event =
    count === 1 ? latest : { ...latest, more, title: more, summary: `${more}, the latest: ${latest.summary}` };
  updateTrigger(ctx.db, id, { held_count: 0, held_event: null });
  const message = count === 1 ? `An event came: ${String(latest.summary).slice(0, 200)}` : `${more} events came.`;
  queueRun(ctx, automationById(ctx.db, automation_id)!, { source: 'composio', message, trigger_id: id, event });
}

/** An item is noted in one transaction with its runs, and the place moves last: one that is seen twice starts one run. */
async function poll(ctx: ServerContext, feed: FeedRow): Promise<void> {
  const { db } = ctx;
  const asking = entitledTriggers(ctx, feed);
  if (asking.length === 0) return void updateFeed(db, feed.id, { place: null });
  const stillAsking = () => entitledTriggers(ctx, feed).filter(({ id }) => asking.some((each) => each.id === id));
  try {
    const type = eventTypeOf(ctx, connectionById(db, feed.connection_id)!, feed.slug);
    const { place, items } = await type.poll({
      ctx,
      connectionId: feed.connection_id,
      settings: JSON.parse(feed.settings),
      place: JSON.parse(feed.place ?? 'null'),
    });
    const pace = pacer();
    for (let at = 0; at < items.length; at += MAX_ITEMS_AT_ONCE) {
      const triggers = stillAsking();
      if (triggers.length === 0) break;
      transaction(ctx, () => {
        for (const item of items.slice(at, at + MAX_ITEMS_AT_ONCE)) {
          if (!isEvent(db, feed.id, item)) continue;
          for (const { id, is_listening } of triggers) {
            if (is_listening) fire(ctx, triggerById(db, id)!, item.payload);
          }
        }
      });
      await pace();
    }
    transaction(ctx, () => {
      updateFeed(db, feed.id, { place: JSON.stringify(place), failures: 0 });
      for (const trigger of stillAsking()) {
        sumUpHeld(ctx, trigger);
        updateTrigger(db, trigger.id, { is_listening: 1 });
        clearTrouble(db, trigger);
      }
      const forgotten = db.prepare('DELETE FROM automation_seen WHERE feed_id = ? AND seen_at < ?');
      forgotten.run(feed.id, Date.now() - REMEMBERED_MS);
    });
  } catch (error) {
    if (!(error instanceof Failure)) reportFault(ctx, error);
    const failures = feed.failures + 1;
    updateFeed(db, feed.id, { failures, next_look_at: Date.now() + Math.min(HOUR_MS, MINUTE_MS * 2 ** failures) });
    // An outage of some minutes is nobody's business.
    const mayPass = !isLasting(error) && failures < MAX_QUIET_FAILURES;
    for (const { id } of stillAsking()) noteTrouble(ctx, id, sentenceFor(error), { mayPass });
  }
}

/** Fails with a sentence where a service refuses such a question for good. One that is away may well answer later. */
export async function pollOnce(ctx: ServerContext, { connectionId, triggerSlug, triggerConfig }: EventSettings) {
  const { db } = ctx;
  const isHeard = db.prepare(
    'SELECT 1 FROM automation_feeds WHERE connection_id = ? AND slug = ? AND settings = ? AND failures = 0 AND place IS NOT NULL',
  );
  if (isHeard.get(connectionId, triggerSlug, JSON.stringify(triggerConfig))) return;
  const type = eventTypeOf(ctx, connectionById(db, connectionId)!, triggerSlug);
  try {
    await type.poll({ ctx, connectionId, settings: triggerConfig, place: null });
  } catch (error) {
    if (isLasting(error)) throw error;
  }
}

/** Nobody can call a server on a laptop, so it asks. */
export function pollDueFeeds(ctx: ServerContext): void {
  const { db } = ctx;
  db.prepare(
    'DELETE FROM automation_feeds WHERE id NOT IN (SELECT feed_id FROM automation_triggers WHERE feed_id IS NOT NULL)',
  ).run();
  const underWay = [...errands(ctx).keys()].filter((id) => id.startsWith('feed_'));
  const due = db
    .prepare<unknown[], FeedRow>(
      `SELECT * FROM automation_feeds WHERE next_look_at <= ? AND id NOT IN (SELECT value FROM json_each(?))
       ORDER BY next_look_at LIMIT ?`,
    )
    .all(Date.now(), JSON.stringify(underWay), Math.max(0, MAX_AT_ONCE - underWay.length));
  for (const feed of due) {
    updateFeed(db, feed.id, { next_look_at: Date.now() + MINUTE_MS });
    void runErrand(ctx, feed.id, () => poll(ctx, feed));
  }
}

/** For a connection that was mended: after failures the next poll may be an hour away. */
export function pollSoon(ctx: ServerContext, connectionId: string): void {
  ctx.db.prepare('UPDATE automation_feeds SET next_look_at = 0 WHERE connection_id = ?').run(connectionId);
  wakeClock(ctx);
}

/** For a connection that is being removed. */
export function switchOffTriggersOf(ctx: ServerContext, connectionId: string): void {
  const { db } = ctx;
  const label = connectionById(db, connectionId)?.label;
  const triggerIds = db
    .prepare<[string], string>(
      `UPDATE automation_triggers SET is_failing = 0 WHERE enabled = 1 AND settings ->> 'connectionId' = ? RETURNING id`,
    )
    .pluck()
    .all(connectionId);
  for (const id of triggerIds) noteTrouble(ctx, id, `${label} was disconnected, so its trigger was switched off.`);
  for (const id of triggerIds) updateTrigger(db, id, { enabled: 0, feed_id: null, is_listening: 0 });
}
