import type { Database } from '../core/database';
import { insertRow } from '../core/insert-row';

/** A writing call that an agent has made since its last good cycle. */
export interface StoredCall {
  hash: string;
  tool: string;
  answer: string;
}

export const addStoredCall = (db: Database, agentId: string, call: StoredCall) =>
  insertRow(db, 'swarm_calls', { ...call, agent_id: agentId });

export const storedCall = (db: Database, agentId: string, hash: string) =>
  db.prepare<string[], StoredCall>('SELECT * FROM swarm_calls WHERE agent_id = ? AND hash = ?').get(agentId, hash);

export const storedCallsOf = (db: Database, agentId: string) =>
  db.prepare<[string], StoredCall>('SELECT * FROM swarm_calls WHERE agent_id = ? ORDER BY rowid').all(agentId);

export const deleteStoredCalls = (db: Database, agentId: string) =>
  db.prepare('DELETE FROM swarm_calls WHERE agent_id = ?').run(agentId);
