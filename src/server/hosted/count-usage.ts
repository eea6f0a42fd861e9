import type { Database } from '../core/database';
import { HOSTED_MACHINE } from './hosted';

/** This month's run time of a workspace's hosted agents, in started minutes. Months begin by UTC. */
export function hostedMinutes(db: Database, orgId: string, now = Date.now()): number {
  const today = new Date(now);
  const since = Date.UTC(today.getUTCFullYear(), today.getUTCMonth());
  // By the machine's id, since its row may be gone before the month is.
  const { ms } = db
    .prepare<[object], { ms: number }>(
      `SELECT total(ifnull(ended_at, @now) - max(started_at, @since)) AS ms FROM runs
       WHERE org_id = @orgId AND machine_id GLOB @hosted AND (ended_at IS NULL OR ended_at > @since)`,
    )
    .get({ orgId, now, since, hosted: `${HOSTED_MACHINE}*` })!;
  return Math.ceil(ms / 60_000);
}

/** The hosted agents that work right now, for a room, an issue, a swarm or an automation. */
export const hostedAtWork = (db: Database, orgId: string): number =>
  db
    .prepare<[string, string], number>(
      'SELECT count(*) FROM runs WHERE org_id = ? AND machine_id GLOB ? AND ended_at IS NULL',
    )
    .pluck()
    .get(orgId, `${HOSTED_MACHINE}*`)!;
