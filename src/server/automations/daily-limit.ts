import { DAY_MS, MINUTE_MS } from '../../common/durations';
import { notificationPreview } from '../../common/notification-preview';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { isTimeZone, wallTimeOf } from '../core/time-zone';
import { activityOf, addActivity } from './activity';
import type { AutomationRow } from './automation';
import { seesRun } from './rights';
import { triggersOf, zoneOf } from './trigger';
import { notifyOfTrouble } from './troubles';

type Limited = Pick<AutomationRow, 'id' | 'max_runs_per_day'>;

/** Where clocks have just gone forward, the same time yesterday is less than a day ago. */
function lostByClocks(db: Database, { id }: Limited, now: number): number {
  const zones = new Set(triggersOf(db, id).map(zoneOf).filter(isTimeZone));
  const before = now - 2 * DAY_MS;
  return Math.max(0, ...[...zones].map((zone) => wallTimeOf(now, zone) - wallTimeOf(before, zone) - (now - before)));
}

/** How many more runs may begin now, or then. The one of this time yesterday doesn't count, if it came a moment later than today. */
export function startsLeft(db: Database, automation: Limited, at = Date.now(), withLate = true): number {
  const since = at - DAY_MS + MINUTE_MS + lostByClocks(db, automation, at);
  return (
    automation.max_runs_per_day -
    db
      .prepare<object, number>(
        `SELECT count(*) FROM automation_runs WHERE automation_id = @id AND counted_at > @since AND counted_at < @until
         AND (@withLate OR ifnull(scheduled_for, counted_at) = counted_at OR created_at > @since)`,
      )
      .pluck()
      // A later one has the time of a clock that was far ahead.
      .get({ id: automation.id, since, until: at + DAY_MS, withLate: +withLate })!
  );
}

/**
 * How many more may be queued that begin by then: those that wait come first, however old they are. A scheduled one that
 * was queued days ago and has only now begun has today's wait for tomorrow, but not left out.
 */
export const runsLeft = (db: Database, automation: Limited, at?: number): number =>
  startsLeft(db, automation, at, false) -
  db
    .prepare<[string], number>(
      `SELECT count(*) FROM automation_runs INDEXED BY live_automation_runs
       WHERE automation_id = ? AND step IS NOT NULL AND status = 'queued'`,
    )
    .pluck()
    .get(automation.id)!;

/** Why no more may begin or be queued. */
export function whyNoneLeft(db: Database, automation: Limited): string {
  const { max_runs_per_day: most } = automation;
  const onWaiting = startsLeft(db, automation) > 0 ? ' Runs that wait count too.' : '';
  return `This automation has reached its limit of ${most} ${most === 1 ? 'run' : 'runs'} in 24 hours.${onWaiting}`;
}

/** Names each event that the limit leaves out, and says once that it leaves out scheduled times. */
export function noteLimit(ctx: ServerContext, automation: AutomationRow, event?: string): void {
  const { db } = ctx;
  const { id, name, owner_id } = automation;
  const why = whyNoneLeft(db, automation);
  const body = event ? `${why} Left out: ${notificationPreview(event, 100)}` : why;
  if (event || activityOf(db, id, 1)[0]?.kind !== 'run_skipped') addActivity(db, id, 'run_skipped', body);
  // Its owner may be outside the session where the event would have gone.
  const told = seesRun(db, { id: owner_id }, automation) ? body : why;
  notifyOfTrouble(ctx, automation, { title: `${name} was held back`, body: told, tab: 'settings', subjectId: id });
}
