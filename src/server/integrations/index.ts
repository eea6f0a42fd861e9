import type { Feature } from '../core/app';
import { integrationRoutes } from './routes';

/**
 * Hosted apps are run by a service that the server has an account with. There is none yet, so nothing is offered and the
 * policy of no workspace can allow it.
 */
export const integrations: Feature = {
  name: 'integrations',
  migrations: [],
  register: integrationRoutes,
};
