import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { orchestratorOf } from './agent';

/**
 * `task_done` wakes only with the third, and a `verification` once the verifier's cycle is over. A `question` also holds
 * back the worker that asked it.
 */
export type WakeKind = 'news' | 'mention' | 'question' | 'verification' | 'task_done' | 'budget' | 'deadline';

/** A reason for an agent to run. It stays until a cycle that was told of it has ended well. */
export interface WakeRow {
  id: number;
  swarm_id: string;
  agent_id: string;
  kind: WakeKind;
  /** Null for what a person or the server did. */
  from_agent_id: string | null;
  text: string;
}

export const addWake = (db: Database, wake: Omit<WakeRow, 'id'>) => insertRow<WakeRow>(db, 'swarm_wakes', wake);

export function wakeOrchestrator(db: Database, swarmId: string, text: string, kind: WakeKind = 'news', from?: string) {
  addWake(db, { swarm_id: swarmId, agent_id: orchestratorOf(db, swarmId).id, kind, from_agent_id: from ?? null, text });
}

export const wakesOf = (db: Database, swarmId: string) =>
  db.prepare<[string], WakeRow>('SELECT * FROM swarm_wakes WHERE swarm_id = ? ORDER BY id').all(swarmId);

export const deleteWakesUpTo = (db: Database, swarmId: string, agentId: string, id: number) =>
  db.prepare('DELETE FROM swarm_wakes WHERE swarm_id = ? AND agent_id = ? AND id <= ?').run(swarmId, agentId, id);

export const deleteWakesOfKind = (db: Database, swarmId: string, kind: WakeKind) =>
  db.prepare('DELETE FROM swarm_wakes WHERE swarm_id = ? AND kind = ?').run(swarmId, kind);
