import type { Feature } from '../core/app';
import { runEngine } from './engine';
import { runMigrations } from './schema';

export const runs: Feature = {
  name: 'runs',
  migrations: runMigrations,
  register(_api, ctx) {
    runEngine(ctx);
  },
};
