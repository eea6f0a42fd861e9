import type { Feature } from '../core/app';
import { oldRows } from '../workspaces/old-rows';
import { runEngine } from './engine';
import { runAdditions, runMigrations } from './schema';

export const runs: Feature = {
  name: 'runs',
  migrations: runMigrations,
  additions: runAdditions,
  register(_api, ctx) {
    runEngine(ctx);
    // In a room they are what people asked for.
    oldRows(ctx).push({
      table: 'runs',
      at: 'started_at',
      changes: [
        "UPDATE runs SET prompt = '' WHERE rowid > @from AND rowid <= @upto AND ended_at IS NOT NULL AND origin <> 'room'",
      ],
    });
  },
};
