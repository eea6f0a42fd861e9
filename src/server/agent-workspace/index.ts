import type { Feature } from '../core/app';
import { preparedRepoMigration } from './prepared-repos';
import { agentWorkspaceRoutes } from './routes';
import { terminalSyncMigration } from './sandbox';
import { serveTerminals } from './terminals';

/** What people see and do in the folders where agents work: files, git, terminals, and folders for new agents. */
export const agentWorkspace: Feature = {
  name: 'agent-workspace',
  migrations: [preparedRepoMigration, terminalSyncMigration],
  register(api, ctx) {
    serveTerminals(ctx);
    agentWorkspaceRoutes(api, ctx);
  },
};
