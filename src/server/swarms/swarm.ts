import type { PlanUsage } from '../../common/api/keys';
import type { Swarm, SwarmStatus } from '../../common/swarms';
import type { AgentBackendKind } from '../../common/worker';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { Database } from '../core/database';
import { notFound } from '../core/failure';
import { insertRow } from '../core/insert-row';
import { updateRow } from '../core/update-row';
import { isManager, roleIn } from '../workspaces/workspace-of';

export interface NewSwarm {
  id: string;
  org_id: string;
  creator_id: string | null;
  runner_id: string | null;
  title: string;
  goal: string;
  backend: AgentBackendKind;
  model_id: string;
  machine_id: string | null;
  repo_url: string | null;
  starting_ref: string | null;
  max_workers: number;
  max_running: number;
  budget_usd: number;
  time_allowed_ms: number;
}

export interface SwarmRow extends NewSwarm {
  status: SwarmStatus;
  paused_in: SwarmStatus | null;
  phase: 'research' | 'build';
  stop_reason: string | null;
  spent_usd: number;
  tokens_used: number;
  cycles_done: number;
  deadline_at: number | null;
  held_at: number | null;
  seen_at: number | null;
  warned_budget: number | null;
  warned_deadline: number | null;
  stalls: number;
  has_worked: number;
  wait_reason: string | null;
  owes_task: number;
  head: number;
  pr_url: string | null;
  pr_text: string | null;
  has_conflict: number;
  created_at: number;
  started_at: number | null;
  ended_at: number | null;
  updated_at: number;
  verification: string | null;
  approval_note: string | null;
  conclusion: string | null;
}

export const insertSwarm = (db: Database, swarm: NewSwarm) =>
  insertRow<SwarmRow>(db, 'swarms', { ...swarm, created_at: Date.now(), updated_at: Date.now() });

export const updateSwarm = (db: Database, id: string, changes: Partial<SwarmRow>) =>
  updateRow(db, 'swarms', id, changes);

/** `updated_at` is the version of the whole snapshot, so it grows also within one millisecond. */
export const touchSwarm = (db: Database, id: string) =>
  db.prepare('UPDATE swarms SET updated_at = max(updated_at + 1, ?) WHERE id = ?').run(Date.now(), id);

export const deleteSwarmRow = (db: Database, id: string) => db.prepare('DELETE FROM swarms WHERE id = ?').run(id);

export const swarmById = (db: Database, id: string) =>
  db.prepare<[string], SwarmRow>('SELECT * FROM swarms WHERE id = ?').get(id);

/** A swarm that the person may read. */
export function swarmFor(db: Database, person: { id: string }, id: string): SwarmRow {
  const swarm = swarmById(db, id);
  if (!swarm || !roleIn(db, swarm.org_id, person.id)) throw notFound('Swarm not found');
  return swarm;
}

export function canEditSwarm(db: Database, person: { id: string }, swarm: SwarmRow): boolean {
  const role = roleIn(db, swarm.org_id, person.id);
  return role !== null && ([swarm.creator_id, swarm.runner_id].includes(person.id) || isManager({ role }));
}

/** The swarms that were started and have not ended. */
export const liveSwarmIds = (db: Database) =>
  db.prepare<[], string>('SELECT id FROM swarms WHERE started_at IS NOT NULL AND ended_at IS NULL').pluck().all();

interface NamedRow extends SwarmRow {
  creator_name: string | null;
  runner_name: string | null;
  machine_name: string | null;
  running: number;
  total: number;
}

const NAMED = `SELECT s.*,
    (SELECT name FROM people WHERE id = s.creator_id) AS creator_name,
    -- Nobody who has left runs anything.
    (SELECT name FROM people WHERE id = s.runner_id AND id IS NOT s.creator_id AND (s.ended_at IS NOT NULL
       OR EXISTS (SELECT 1 FROM members WHERE org_id = s.org_id AND person_id = s.runner_id))) AS runner_name,
    (SELECT ifnull(name, hostname) FROM machines WHERE id = s.machine_id) AS machine_name,
    (SELECT count(started_at) FROM swarm_cycles WHERE swarm_id = s.id AND ended_at IS NULL) AS running,
    (SELECT count(*) FROM swarm_agents WHERE swarm_id = s.id AND state <> 'retired') AS total
  FROM swarms s`;

const toRecord = (row: NamedRow): Swarm => ({
  id: row.id,
  title: row.title,
  goal: row.goal,
  status: row.status,
  phase: row.phase,
  stopReason: row.stop_reason ?? undefined,
  orgId: isPersonalOrganizationId(row.org_id) ? undefined : row.org_id,
  backend: row.backend,
  modelId: row.model_id,
  machineId: row.machine_id ?? undefined,
  machineName: row.machine_name ?? undefined,
  repoUrl: row.repo_url ?? undefined,
  prUrl: row.pr_url ?? undefined,
  cyclesDone: row.cycles_done,
  deadlineAt: row.deadline_at === null ? undefined : row.deadline_at + (row.held_at ? Date.now() - row.held_at : 0),
  timeLeftMs: row.deadline_at && row.held_at ? row.deadline_at - row.held_at : undefined,
  deadlineHours: row.time_allowed_ms / 3_600_000,
  creatorName: row.creator_name ?? undefined,
  runnerName: row.runner_name ?? undefined,
  spentUsd: row.spent_usd,
  budgetUsd: row.budget_usd,
  tokensUsed: row.tokens_used,
  approvalNote: row.approval_note ?? undefined,
  maxWorkers: row.max_workers,
  maxRunning: row.max_running,
  updatedAt: row.updated_at,
  runningAgents: row.running,
  totalAgents: row.total,
});

export const swarmRecord = (db: Database, id: string): Swarm =>
  toRecord(db.prepare<[string], NamedRow>(`${NAMED} WHERE s.id = ?`).get(id)!);

const LISTED_GOAL = 500;

export const swarmsIn = (db: Database, orgId: string): Swarm[] =>
  db
    .prepare<[string], NamedRow>(`${NAMED} WHERE s.org_id = ? ORDER BY s.created_at DESC, s.rowid DESC`)
    .all(orgId)
    .map((row) => toRecord({ ...row, goal: row.goal.slice(0, LISTED_GOAL), approval_note: null }));

/** Weeks begin on Monday, by UTC. A draft counts once it is started. */
export function countSwarmUsage(db: Database, orgId: string): PlanUsage {
  const monday = new Date();
  monday.setUTCDate(monday.getUTCDate() - ((monday.getUTCDay() + 6) % 7));
  return db
    .prepare<unknown[], PlanUsage>('SELECT count(*) AS swarmsThisWeek FROM swarms WHERE org_id = ? AND started_at >= ?')
    .get(orgId, monday.setUTCHours(0, 0, 0, 0))!;
}
