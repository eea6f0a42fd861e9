import type { Feature } from '../core/app';
import { workspaceRoutes } from './routes';
import { workspaceMigrations } from './schema';

export const workspaces: Feature = {
  name: 'workspaces',
  migrations: workspaceMigrations,
  register: workspaceRoutes,
};
