import type { Family } from '../core/app';
import { onceKept } from '../core/transaction';
import { runEngine } from '../runs/engine';
import { workspaceOf } from '../workspaces/workspace-of';
import { agentBackends } from './backends';
import { removeHosted } from './hosted';

/** The agents that this server runs itself: where the app says "cloud". */
export const hosted: Family = {
  name: 'hosted',
  migrations: [],
  register(api, shop) {
    const { db, events } = shop;
    const machines = db.prepare<[], { id: string }>('SELECT id FROM machines WHERE hosted_agent IS NOT NULL').all();
    for (const { id } of machines) {
      runEngine(shop).failOn(id, 'The server was restarted while the agent worked. Tell it to go on.');
    }

    api.get<{ Querystring: { orgId?: string } }>('/agent-backends', async ({ person, query }) => ({
      backends: await agentBackends(shop, person, workspaceOf(db, person, query.orgId)),
    }));

    events.on('workspace-ending', (orgId) => {
      const agents = db
        .prepare<[string], { id: string; machine_id: string }>(
          `SELECT s.id, s.machine_id FROM seats s JOIN rooms r ON r.id = s.room_id
           WHERE r.org_id = ? AND s.runtime = 'cloud' AND s.machine_id IS NOT NULL`,
        )
        .all(orgId);
      db.prepare('DELETE FROM machines WHERE id IN (SELECT value FROM json_each(?))').run(
        JSON.stringify(agents.map(({ machine_id }) => machine_id)),
      );
      onceKept(shop, () => {
        removeHosted(shop, agents).catch((error) => console.error('[server] hosted agents', error));
      });
    });
  },
};
