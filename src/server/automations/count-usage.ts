import type { PlanUsage } from '../../common/api/keys';
import { DEFAULT_AUTOMATION_POLICY } from '../../common/automations';
import { DAY_MS } from '../../common/durations';
import type { Database } from '../core/database';

/** Rules have no agent, so neither they nor their fires count. */
export const countAutomationUsage = (db: Database, orgId: string): PlanUsage => ({
  ...db
    .prepare<[object], PlanUsage>(
      `SELECT (SELECT count(*) FROM automations WHERE org_id = @orgId AND is_deleted = 0 AND notification_only = 0)
           AS automations,
         (SELECT count(*) FROM automation_triggers t JOIN automations a ON a.id = t.automation_id
          WHERE a.org_id = @orgId AND a.is_deleted = 0) AS triggers,
         (SELECT count(*) FROM automation_runs WHERE org_id = @orgId AND created_at > @since AND turn_id IS NOT NULL)
           AS automationRunsLastDay`,
    )
    .get({ orgId, since: Date.now() - DAY_MS }),
  automationRunsPerDayDefault: DEFAULT_AUTOMATION_POLICY.maxRunsPerDay,
});
