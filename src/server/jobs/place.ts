import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { afterCommit, transaction } from '../core/transaction';
import { updateRow } from '../core/update-row';
import { createHostedMachine, removeHosted, restHosted } from '../hosted/hosted';
import { branchHasWork, type JobRow, openJobsOf } from './job';

/** Where one agent of one owner works, from job to job. */
export interface PlaceRow {
  id: string;
  owner_id: string;
  agent_id: string;
  org_id: string;
  machine_id: string;
  is_hosted: number;
  folder: string | null;
  repo_url: string | null;
  branch: string | null;
  has_work: number;
  session_id: string | null;
  session_backend: string | null;
  is_released: number;
}

type PlaceName = Pick<JobRow, 'owner_id' | 'agent_id'>;

export const placeOf = (db: Database, { owner_id, agent_id }: PlaceName) =>
  db
    .prepare<string[], PlaceRow>('SELECT * FROM job_places WHERE owner_id = ? AND agent_id = ?')
    .get(owner_id, agent_id);

export const updatePlace = (db: Database, id: string, changes: Partial<PlaceRow>) =>
  updateRow(db, 'job_places', id, changes);

/** The job's place: the one that its agent has, unless the job wants another machine, repository or branch. */
export function assignPlace(ctx: ServerContext, job: JobRow): PlaceRow {
  const { db } = ctx;
  const known = placeOf(db, job);
  const hasSameBranch = known?.repo_url === job.repo_url && known.branch === job.branch;
  if (hasSameBranch && (known.is_hosted ? null : known.machine_id) === job.machine_id) return known;
  return transaction(ctx, () => {
    if (known) removePlace(ctx, known);
    const id = newId('plc_');
    db.prepare(
      `INSERT INTO job_places (id, owner_id, agent_id, org_id, machine_id, is_hosted, repo_url, branch, has_work)
       VALUES (@id, @owner_id, @agent_id, @org_id, @machine_id, @is_hosted, @repo_url, @branch, @has_work)`,
    ).run({
      ...job,
      id,
      machine_id: job.machine_id ?? createHostedMachine(ctx, id, job.person_id).machineId,
      is_hosted: +(job.machine_id === null),
      has_work: +branchHasWork(db, job),
    });
    return placeOf(db, job)!;
  });
}

/** A folder on a machine stays: it is somebody's own disk. */
function removePlace(ctx: ServerContext, place: PlaceRow): void {
  ctx.db.prepare('DELETE FROM job_places WHERE id = ?').run(place.id);
  if (place.is_hosted) removeHosted(ctx, [place]);
}

/** Once no job needs the place: removes it if it was given up, else lets its worker on this server rest. */
export function settlePlace(ctx: ServerContext, name: PlaceName): void {
  const place = placeOf(ctx.db, name);
  if (!place || openJobsOf(ctx.db, name.owner_id).some(({ agent_id }) => agent_id === name.agent_id)) return;
  if (place.is_released) removePlace(ctx, place);
  else if (place.is_hosted) afterCommit(ctx, () => restHosted(ctx, place.machine_id));
}

/** Gives up the place of one agent, or all of an owner. Each goes when its last job has ended. */
export function releasePlaces(ctx: ServerContext, ownerId: string, agentId?: string): void {
  transaction(ctx, () => {
    const places = ctx.db
      .prepare<unknown[], PlaceRow>(
        'UPDATE job_places SET is_released = 1 WHERE owner_id = ? AND agent_id = ifnull(?, agent_id) RETURNING *',
      )
      .all(ownerId, agentId ?? null);
    for (const place of places) settlePlace(ctx, place);
  });
}

export function removePlacesIn(ctx: ServerContext, orgId: string): void {
  const places = ctx.db.prepare<[string], PlaceRow>('SELECT * FROM job_places WHERE org_id = ?').all(orgId);
  for (const place of places) removePlace(ctx, place);
}
