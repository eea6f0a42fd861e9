import type { Feature } from '../core/app';
import { serveCallback } from './callback';
import { githubRoutes } from './routes';
import { githubAdditions, githubMigrations } from './schema';

/** Signing in with GitHub, and the GitHub App under whose name comments are posted. */
export const github: Feature = {
  name: 'github',
  migrations: githubMigrations,
  additions: githubAdditions,
  register(api, ctx, site) {
    githubRoutes(api, ctx);
    serveCallback(site, ctx);
  },
};
