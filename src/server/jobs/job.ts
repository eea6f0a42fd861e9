import type { AgentBackendKind } from '../../common/worker';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { updateRow } from '../core/update-row';
import type { RunOriginName } from '../runs/run';

export type JobOrigin = Exclude<RunOriginName, 'room'>;
export type JobOutcome = 'done' | 'failed' | 'cancelled';

export interface NewJob {
  origin: JobOrigin;
  org_id: string;
  /** Whose rights, keys and connections it uses. */
  person_id: string;
  /** Names the transcript, and with `agent_id` the place. The jobs of one place run one after the other. */
  owner_id: string;
  agent_id: string;
  backend: AgentBackendKind;
  model_id: string;
  /** Null for this server. */
  machine_id: string | null;
  /** Null without a repository, as its two branches are. */
  repo_url: string | null;
  starting_ref: string | null;
  branch: string | null;
  not_before: number;
  /** Of those that are due, the lowest number starts first. */
  priority: number;
  /** The jobs of one origin and group share their owner's limit. */
  group_id: string;
  /** The longest that the run may take. */
  time_limit_ms: number;
}

/** One run of one agent that no room watches, from its wait to the delivery of its work. */
export interface JobRow extends NewJob {
  id: string;
  step: 'waiting' | 'preparing' | 'running' | 'delivering' | JobOutcome;
  heard_reasons: string;
  /** How often its machine went away while it got the job ready. */
  cut_offs: number;
  run_id: string | null;
  /** The run that did the work, once another one has to mend what keeps that from being pushed. */
  worked_run_id: string | null;
  /** What that other run has to mend, as people read it. */
  refusal: string;
  deadline_at: number | null;
  was_interrupted: number;
  found_changes: number;
  has_changes: number;
  /** What its branch on GitHub ended with before the delivery; empty for no branch, null before that was asked. */
  head_before: string | null;
  can_deliver: number;
  /** Null until it has one. */
  place_id: string | null;
  started_at: number | null;
  ended_at: number | null;
}

export const insertJob = (db: Database, job: NewJob) => insertRow<JobRow>(db, 'jobs', { ...job, id: newId('job_') });

export const updateJob = (db: Database, id: string, changes: Partial<JobRow>) => updateRow(db, 'jobs', id, changes);

export const jobById = (db: Database, id: string) =>
  db.prepare<[string], JobRow>('SELECT * FROM jobs WHERE id = ?').get(id);

export const jobOfRun = (db: Database, runId: string) =>
  db.prepare<[string], JobRow>('SELECT * FROM jobs WHERE run_id = ?').get(runId);

/** The jobs of one agent whose finished work only has to be delivered, the newest first. */
export const undeliveredJobsOf = (db: Database, { owner_id, agent_id }: Pick<JobRow, 'owner_id' | 'agent_id'>) =>
  db
    .prepare<string[], JobRow>(
      'SELECT * FROM jobs WHERE owner_id = ? AND agent_id = ? AND can_deliver = 1 ORDER BY rowid DESC',
    )
    .all(owner_id, agent_id);

/** For finished work that something newer has overtaken: that of one agent, or of all. */
export const forgetDeliveries = (db: Database, ownerId: string, agentId?: string) =>
  db
    .prepare(
      'UPDATE jobs SET can_deliver = 0 WHERE owner_id = ? AND agent_id = ifnull(?, agent_id) AND can_deliver = 1',
    )
    .run(ownerId, agentId ?? null);

/** For finished work in a place that is gone for good, or that the next run there goes on from. */
export const forgetDeliveriesIn = (db: Database, place: { id: string; owner_id: string }) =>
  db.prepare('UPDATE jobs SET can_deliver = 0 WHERE owner_id = @owner_id AND place_id = @id').run(place);

/** The jobs that have begun and not ended. */
export const activeJobs = (db: Database) =>
  db
    .prepare<[], JobRow>("SELECT * FROM jobs WHERE ended_at IS NULL AND step IN ('preparing', 'running', 'delivering')")
    .all();

/** What the queue needs to pass a job over; there may be thousands. */
export type DueJob = Pick<JobRow, 'id' | 'origin' | 'group_id' | 'heard_reasons'>;

/** In the order in which they may start. */
export const dueJobs = (db: Database, now: number) =>
  db
    .prepare<[number], DueJob>(
      `SELECT id, origin, group_id, heard_reasons FROM jobs
       WHERE ended_at IS NULL AND step = 'waiting' AND not_before <= ? ORDER BY priority, not_before, rowid`,
    )
    .all(now);

/** When the next job falls due or runs out of time. */
export const nextJobTime = (db: Database, now: number) =>
  db
    .prepare<[number], number | null>(
      `SELECT min(at) FROM (
         SELECT min(not_before) AS at FROM jobs WHERE ended_at IS NULL AND step = 'waiting' AND not_before > ?
         UNION ALL SELECT min(deadline_at) FROM jobs WHERE ended_at IS NULL AND step = 'running')`,
    )
    .pluck()
    .get(now) ?? Number.POSITIVE_INFINITY;

/** For a clock that was set back by so much. */
export const bringBackJobs = (db: Database, ms: number) =>
  db
    .prepare('UPDATE jobs SET not_before = not_before - @ms, deadline_at = deadline_at - @ms WHERE ended_at IS NULL')
    .run({ ms });

export const openJobsOf = (db: Database, ownerId: string) =>
  db.prepare<[string], JobRow>('SELECT * FROM jobs WHERE owner_id = ? AND ended_at IS NULL').all(ownerId);

export const waitingJobIdsOf = (db: Database, orgId: string, personId: string) =>
  db
    .prepare<string[], string>(
      "SELECT id FROM jobs WHERE ended_at IS NULL AND step = 'waiting' AND +org_id = ? AND person_id = ?",
    )
    .pluck()
    .all(orgId, personId);

/** Whether any job of the owner has added to this job's branch, in whichever place. */
export const branchHasWork = (db: Database, { owner_id, repo_url, branch }: JobRow): boolean =>
  !!db
    .prepare('SELECT 1 FROM jobs WHERE owner_id = ? AND repo_url = ? AND branch = ? AND has_changes = 1')
    .get(owner_id, repo_url, branch);

export const deleteJobRows = (db: Database, ownerId: string) =>
  db.prepare('DELETE FROM jobs WHERE owner_id = ?').run(ownerId);
