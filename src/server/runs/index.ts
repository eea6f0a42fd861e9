import type { Family } from '../core/app';
import { runEngine } from './engine';
import { runMigrations } from './schema';

export const runs: Family = {
  name: 'runs',
  migrations: runMigrations,
  register(_api, shop) {
    runEngine(shop);
  },
};
