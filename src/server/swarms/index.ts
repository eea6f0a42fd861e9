import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { afterCommit } from '../core/transaction';
import { originRules } from '../integrations/hub';
import { jobOwners } from '../jobs/owner';
import { usageCounters } from '../keys/usage-counters';
import { machineLink } from '../machines/link';
import { memoryPlaces } from '../memory/tags';
import { fetchFinishedOn } from './change-place';
import { lookAtSwarms, lookAtSwarmsOn, watchTime } from './engine';
import { swarmRoutes } from './routes';
import { swarmRunner } from './runner';
import { swarmAdditions, swarmMigrations } from './schema';
import { countSwarmUsage, swarmById } from './swarm';
import { swarmToolSets } from './tools/tool-sets';

/**
 * Teams of agents that work on one goal. The server says who runs when and keeps the books; they do the thinking.
 *
 * Every change of a swarm goes through `changeSwarm` (`engine.ts`), which asks the pure `nextStep` (`schedule.ts`) what
 * follows, and stores both in one transaction. A cycle is a job: `prompt.ts` writes its prompt around the pages in
 * `roles/`, the agent stores its work through `tools/`, and `end-cycle.ts` keeps the books. `test/swarm-script.ts` plays a
 * whole swarm from nothing but its prompts; `server/testing/swarms.ts` plays single cycles.
 */
export const swarms: Feature = {
  name: 'swarms',
  migrations: swarmMigrations,
  additions: swarmAdditions,
  register(api, ctx) {
    jobOwners(ctx).set('swarm', swarmRunner(ctx));
    originRules(ctx).set('swarm', (run) => ({ place: { swarmId: run.room_id } }));
    roomTools(ctx).push(...swarmToolSets(ctx));
    usageCounters(ctx).push((orgId) => countSwarmUsage(ctx.db, orgId));
    memoryPlaces(ctx).set('swarm', (id) => {
      const swarm = swarmById(ctx.db, id);
      return swarm && { orgId: swarm.org_id, name: swarm.title };
    });
    swarmRoutes(api, ctx);

    ctx.events.on('listening', () => watchTime(ctx));
    for (const event of ['member-gone', 'machine-removed'] as const) {
      ctx.events.on(event, () => afterCommit(ctx, () => lookAtSwarms(ctx)));
    }
    machineLink(ctx)
      .events.on('ready', (machineId) => {
        lookAtSwarmsOn(ctx, machineId);
        fetchFinishedOn(ctx, machineId);
      })
      .on('gone', (machineId) => lookAtSwarmsOn(ctx, machineId));
  },
};
