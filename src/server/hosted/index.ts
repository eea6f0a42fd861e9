import type { Feature } from '../core/app';
import { usageCounters } from '../keys/usage-counters';
import { runEngine } from '../runs/engine';
import { hostedAtWork, hostedMinutes } from './count-usage';
import { removeHosted } from './hosted';
import { hostedRoutes } from './routes';

/** The agents that this server runs itself: where the app says "cloud". */
export const hosted: Feature = {
  name: 'hosted',
  migrations: [],
  register(api, ctx) {
    const { db, events } = ctx;
    const machines = db.prepare<[], { id: string }>('SELECT id FROM machines WHERE hosted_agent IS NOT NULL').all();
    for (const { id } of machines) {
      runEngine(ctx).failOn(id, 'The server was restarted while the agent worked. Tell it to go on.');
    }

    hostedRoutes(api, ctx);

    usageCounters(ctx).push((orgId) => ({
      sandboxMinutesUsed: hostedMinutes(db, orgId),
      concurrentSandboxes: hostedAtWork(db, orgId),
    }));

    events.on('workspace-ending', (orgId) => {
      const agents = db
        .prepare<[string], { id: string; machine_id: string }>(
          `SELECT s.id, s.machine_id FROM seats s JOIN rooms r ON r.id = s.room_id
           WHERE r.org_id = ? AND s.runtime = 'cloud' AND s.machine_id IS NOT NULL`,
        )
        .all(orgId);
      removeHosted(ctx, agents);
    });
  },
};
