import type { PlanUsage } from '../../common/api/keys';
import { DAY_MS } from '../../common/durations';
import type { Database } from '../core/database';

/** An issue is in flight while it waits or runs. An attempt that was begun again is one run. Days begin by UTC. */
export const countIssueUsage = (db: Database, orgId: string, now = Date.now()): PlanUsage =>
  db
    .prepare<[object], PlanUsage>(
      `SELECT (SELECT count(*) FROM issues WHERE org_id = @orgId AND status IN ('queued', 'running')) AS queuedIssues,
         (SELECT count(DISTINCT details ->> '$.jobId') FROM runs
          WHERE org_id = @orgId AND ifnull(ended_at, started_at) >= @today AND origin = 'issue' AND started_at >= @today)
           AS issueRunsToday`,
    )
    .get({ orgId, today: now - (now % DAY_MS) })!;
