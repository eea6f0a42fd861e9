import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { updateRow } from '../core/update-row';

type NewCycle = Pick<CycleRow, 'id' | 'swarm_id' | 'agent_id' | 'number' | 'task_id' | 'head'>;

/** One job of one agent. It is open again while finished work is delivered that couldn't be before. */
export interface CycleRow {
  id: string;
  swarm_id: string;
  agent_id: string;
  number: number;
  task_id: string | null;
  wake_upto: number;
  post_upto: number;
  report_hash: string | null;
  head: number;
  head_sha: string | null;
  has_called: number;
  posts: number;
  is_stuck: number;
  completion: string | null;
  charged_run_id: string | null;
  started_at: number | null;
  ended_at: number | null;
}

export interface Completion {
  taskId: string;
  resultMd: string;
  failed: boolean;
}

export const completionOf = (cycle: CycleRow): Completion | null => JSON.parse(cycle.completion ?? 'null');

export const insertCycle = (db: Database, cycle: NewCycle) => insertRow<CycleRow>(db, 'swarm_cycles', cycle);

export const updateCycle = (db: Database, id: string, changes: Partial<CycleRow>) =>
  updateRow(db, 'swarm_cycles', id, changes);

export const cycleById = (db: Database, id: string) =>
  db.prepare<[string], CycleRow>('SELECT * FROM swarm_cycles WHERE id = ?').get(id);

/** The cycles that wait or run. */
export const openCyclesOf = (db: Database, swarmId: string) =>
  db.prepare<[string], CycleRow>('SELECT * FROM swarm_cycles WHERE swarm_id = ? AND ended_at IS NULL').all(swarmId);
