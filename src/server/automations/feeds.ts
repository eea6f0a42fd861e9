import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { Failure, sentenceFor } from '../core/failure';
import { transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { connectionById } from '../integrations/connection';
import { addActivity } from './activity';
import { automationById, DAY_MS, HOUR_MS, MINUTE_MS } from './automation';
import { fillTemplate, type Payload, passesFilter } from './event-record';
import { requireConnection } from './rights';
import { eventTypeOf } from './sources/catalog';
import type { Item } from './sources/event-type';
import { cancelRuns, isQueued, noteLimit, queueRun, runsLeft } from './transitions';
import { type EventSettings, settingsOf, type TriggerRow, updateTrigger } from './trigger';
import { errands, pacer, reportFault, runErrand } from './wake';

const MAX_AT_ONCE = 8;
const REMEMBERED_MS = 90 * DAY_MS;
/** Of one transaction. */
const MAX_ITEMS_AT_ONCE = 10;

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

/** Told once, until it has gone well again. */
function noteFailure(db: Database, trigger: TriggerRow, error: unknown): void {
  if (updateTrigger(db, trigger.id, { is_failing: 1 })) {
    addActivity(db, trigger.automation_id, 'trigger_failed', sentenceFor(error));
  }
}

/** The feed's triggers whose runs act as somebody who may use its connection. */
function entitledTriggers(db: Database, feed: FeedRow): TriggerRow[] {
  return triggersOn(db, feed.id).filter((trigger) => {
    const { actor_id, org_id } = automationById(db, trigger.automation_id)!;
    try {
      return requireConnection(db, { id: actor_id }, org_id, feed.connection_id);
    } catch (error) {
      updateTrigger(db, trigger.id, { is_listening: 0 });
      noteFailure(db, trigger, error);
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

function fire(ctx: ServerContext, trigger: TriggerRow, event: Payload): void {
  const { eventFilter, concurrencyKey: template } = settingsOf<EventSettings>(trigger);
  if (!passesFilter(event, eventFilter)) return;
  const automation = automationById(ctx.db, trigger.automation_id)!;
  const concurrencyKey = fillTemplate(template, event).trim().slice(0, 1000) || undefined;
  if (concurrencyKey) {
    const why = 'A newer event with the same key took its place.';
    cancelRuns(ctx, automation.id, why, (run) => isQueued(run) && run.concurrency_key === concurrencyKey);
  }
  const message = `An event came: ${String(event.summary).slice(0, 200)}`;
  if (runsLeft(ctx.db, automation) <= 0) noteLimit(ctx.db, automation);
  else queueRun(ctx, automation, { source: 'composio', message, triggerId: trigger.id, event, concurrencyKey });
}

/** An item is noted in one transaction with its runs, and the place moves last: one that is seen twice starts one run. */
async function lookAt(ctx: ServerContext, feed: FeedRow): Promise<void> {
  const { db } = ctx;
  const asking = entitledTriggers(db, feed);
  if (asking.length === 0) return void updateFeed(db, feed.id, { place: null });
  const stillAsking = () => entitledTriggers(db, feed).filter(({ id }) => asking.some((each) => each.id === id));
  try {
    const type = eventTypeOf(ctx, connectionById(db, feed.connection_id)!, feed.slug);
    const { place, items } = await type.look({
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
          for (const trigger of triggers) if (trigger.is_listening) fire(ctx, trigger, item.payload);
        }
      });
      await pace();
    }
    transaction(ctx, () => {
      updateFeed(db, feed.id, { place: JSON.stringify(place), failures: 0 });
      for (const { id } of stillAsking()) updateTrigger(db, id, { is_listening: 1, is_failing: 0 });
      db.prepare('DELETE FROM automation_seen WHERE feed_id = ? AND seen_at < ?').run(
        feed.id,
        Date.now() - REMEMBERED_MS,
      );
    });
  } catch (error) {
    if (!(error instanceof Failure)) reportFault(ctx, error);
    const failures = feed.failures + 1;
    updateFeed(db, feed.id, { failures, next_look_at: Date.now() + Math.min(HOUR_MS, MINUTE_MS * 2 ** failures) });
    for (const trigger of stillAsking()) noteFailure(db, trigger, error);
  }
}

/** Nobody can call a server on a laptop, so it asks. */
export function lookAtDueFeeds(ctx: ServerContext): void {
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
    void runErrand(ctx, feed.id, () => lookAt(ctx, feed));
  }
}

/** For a connection that is being removed. */
export function switchOffTriggersOf({ db }: ServerContext, connectionId: string): void {
  const label = connectionById(db, connectionId)?.label;
  const automationIds = db
    .prepare<[string], string>(
      `UPDATE automation_triggers SET enabled = 0, feed_id = NULL, is_listening = 0
       WHERE enabled = 1 AND settings ->> 'connectionId' = ? RETURNING automation_id`,
    )
    .pluck()
    .all(connectionId);
  for (const id of automationIds) {
    addActivity(db, id, 'trigger_updated', `${label} was disconnected, so its trigger was switched off.`);
  }
}
