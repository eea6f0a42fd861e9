import type { SwarmRole } from '../../common/swarms';
import type { AgentBackendKind } from '../../common/worker';
import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';
import { newId } from '../core/secrets';
import { updateRow } from '../core/update-row';

export interface NewAgent {
  swarm_id: string;
  role: SwarmRole;
  label: string;
  brief: string;
  backend: AgentBackendKind;
  model_id: string;
  spawned_by: string | null;
}

export interface AgentRow extends NewAgent {
  id: string;
  state: 'ready' | 'error' | 'retired';
  cycles: number;
  spent_usd: number;
  failures: number;
  backoffs: number;
  taskless_cycles: number;
  retry_at: number;
  last_error: string | null;
  last_cycle_at: number | null;
  read_upto: number;
  has_pushed: number;
  head: number;
  created_at: number;
  notes_md: string;
}

/** Times rise strictly, so that they give the order. */
export function insertAgent(db: Database, agent: NewAgent): AgentRow {
  const last = agentsOf(db, agent.swarm_id).at(-1)?.created_at ?? 0;
  const created_at = Math.max(Date.now(), last + 1);
  return insertRow<AgentRow>(db, 'swarm_agents', { ...agent, id: newId('sag_'), created_at });
}

export const updateAgent = (db: Database, id: string, changes: Partial<AgentRow>) =>
  updateRow(db, 'swarm_agents', id, changes);

/** Gives an agent that has failed too often another try. */
export function reviveAgent(db: Database, agent: AgentRow): void {
  if (agent.state === 'error') updateAgent(db, agent.id, { state: 'ready', failures: 0, retry_at: 0 });
}

export const agentById = (db: Database, id: string) =>
  db.prepare<[string], AgentRow>('SELECT * FROM swarm_agents WHERE id = ?').get(id);

/** Oldest first, so the orchestrator leads. */
export const agentsOf = (db: Database, swarmId: string) =>
  db.prepare<[string], AgentRow>('SELECT * FROM swarm_agents WHERE swarm_id = ? ORDER BY created_at').all(swarmId);

export const orchestratorOf = (db: Database, swarmId: string) =>
  db
    .prepare<[string], AgentRow>("SELECT * FROM swarm_agents WHERE swarm_id = ? AND role = 'orchestrator'")
    .get(swarmId)!;

/** The agents that count against the limit of workers. */
export const workersOf = (db: Database, swarmId: string) =>
  agentsOf(db, swarmId).filter(({ role, state }) => role !== 'orchestrator' && state !== 'retired');

/** Gives an agent's handle by its id. */
export function handlesOf(db: Database, swarmId: string): (agentId: string) => string {
  const labels = new Map(agentsOf(db, swarmId).map(({ id, label }) => [id, label]));
  return (agentId) => `@${labels.get(agentId)}`;
}
