import type { Feature } from '../core/app';
import { registerAccountPages } from './account-pages';
import { registerEmailConfirmation } from './email-confirmation';
import { accountRoutes } from './routes';
import { accountMigrations } from './schema';
import { registerSignInPages } from './sign-in-pages';
import { registerSignUpPages } from './sign-up-pages';

export const accounts: Feature = {
  name: 'accounts',
  migrations: accountMigrations,
  register(api, ctx, site) {
    registerSignInPages(site, ctx);
    registerSignUpPages(site, ctx);
    registerEmailConfirmation(site, ctx);
    registerAccountPages(site, ctx);
    accountRoutes(api, ctx);
  },
};
