/*
 * Plugs machines into the server: hands over the tables, then in `register` opens the link to the
 * workers, adds the routes and the worker download, and listens for workspace events.
 */
import type { Feature } from '../core/app';
import { machineLink } from './link';
import { lastPresence } from './lost-time';
import { dropFromSelected, removeTeamMachines } from './machine';
import { machineRoutes } from './routes';
import { machineAdditions, machineMigrations } from './schema';
import { deleteSetupTokensOf } from './setup-tokens';
import { serveWorkerDownload } from './worker-download';

export const machines: Feature = {
  name: 'machines',
  migrations: machineMigrations,
  additions: machineAdditions,
  register(api, ctx, site) {
    const { db, events } = ctx;
    // Opens the workers' door.
    machineLink(ctx);
    lastPresence(ctx);
    machineRoutes(api, ctx);
    serveWorkerDownload(site, ctx);

    // Who is out of a team connects no more machines to it.
    events.on('member-gone', (orgId, personId) => {
      deleteSetupTokensOf(db, orgId, personId);
      dropFromSelected(db, orgId, personId);
    });
    // Takes the whole `ctx`, unlike the handlers above, which need just the database.
    events.on('workspace-ending', (orgId) => removeTeamMachines(ctx, orgId));
  },
};
