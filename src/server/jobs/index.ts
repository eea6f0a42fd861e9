import type { Feature } from '../core/app';
import { afterCommit } from '../core/transaction';
import { machineLink } from '../machines/link';
import { runBooks } from '../machines/machine';
import { runOrigins } from '../runs/run';
import { runPatience } from '../runs/watch-runs';
import { oldRows } from '../workspaces/old-rows';
import { activeJobs, type JobOrigin, waitingJobIdsOf } from './job';
import { jobRuns } from './job-runs';
import { heldUp } from './outage';
import { removeLeavingPlaces, removePlacesIn } from './place';
import { jobQueue } from './queue';
import { notAMember } from './rights';
import { jobAdditions, jobMigrations } from './schema';
import { failJob } from './transitions';
import { wakeJobs } from './wake';

/**
 * Work that no room watches: it waits, gets a place, runs and is delivered, also across a restart. `queue.ts` calls these
 * steps (`prepare.ts`, `job-runs.ts`, `deliver.ts`), and `owner.ts` is what the feature whose work it is fills in.
 */
export const jobs: Feature = {
  name: 'jobs',
  migrations: jobMigrations,
  additions: jobAdditions,
  register(_api, ctx) {
    const { db, events } = ctx;
    jobQueue(ctx);
    // An issue may go on after years, and asks what stands on its branch. So does whoever still has a place.
    oldRows(ctx).push({
      table: 'jobs',
      at: 'not_before',
      changes: [
        `DELETE FROM jobs WHERE rowid > @from AND rowid <= @upto AND ended_at IS NOT NULL AND origin <> 'issue'
         AND owner_id NOT IN (SELECT owner_id FROM job_places)`,
      ],
    });
    const runs = jobRuns(ctx);
    for (const origin of ['issue', 'swarm', 'automation'] satisfies JobOrigin[]) runOrigins(ctx).set(origin, runs);
    // A job that prepares holds the slot of its run.
    runBooks(ctx).push({
      countOn: (machineId) =>
        activeJobs(db).filter(
          ({ id, step, machine_id }) => step === 'preparing' && machine_id === machineId && !heldUp(ctx).has(id),
        ).length,
    });

    const wake = () => wakeJobs(ctx);
    // What had to stay may go now, however long it was to wait.
    events.on('listening', () => removeLeavingPlaces(ctx, Number.MAX_SAFE_INTEGER));
    machineLink(ctx).events.on('ready', wake);
    // By then machines that aren't back are missed, and others may have the turns of what runs there.
    const wakeLater = () => void setTimeout(wake, runPatience(ctx).quietMs + 100).unref();
    machineLink(ctx).events.on('gone', wakeLater);
    events.on('listening', wakeLater);
    for (const event of ['run-ended', 'machine-changed', 'machine-removed', 'member-gone'] as const) {
      events.on(event, wake);
    }
    // The queue ends those under way, but looks at a waiting one only when it is due. Their owners have the first word.
    events.on('member-gone', (orgId, personId) =>
      afterCommit(ctx, () => {
        for (const id of waitingJobIdsOf(db, orgId, personId)) failJob(ctx, id, notAMember());
      }),
    );
    events.on('workspace-ending', (orgId) => {
      // The plus keeps it from going through all jobs that the workspace ever had.
      db.prepare('DELETE FROM jobs WHERE +org_id = ? AND ended_at IS NULL').run(orgId);
      removePlacesIn(ctx, orgId);
      wake();
    });
  },
};
