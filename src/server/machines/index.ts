import type { Feature } from '../core/app';
import { machineLink } from './link';
import { removeTeamMachines } from './machine';
import { machineRoutes } from './routes';
import { machineMigrations } from './schema';
import { deleteSetupTokensOf } from './setup-tokens';

export const machines: Feature = {
  name: 'machines',
  migrations: machineMigrations,
  register(api, ctx, site) {
    const { db, events } = ctx;
    // Opens the workers' door.
    machineLink(ctx);
    machineRoutes(api, ctx, site);

    // Who is out of a team connects no more machines to it.
    events.on('member-gone', (orgId, personId) => deleteSetupTokensOf(db, orgId, personId));
    events.on('workspace-ending', (orgId) => removeTeamMachines(ctx, orgId));
  },
};
