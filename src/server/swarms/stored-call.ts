import type { Database } from '../core/database';

/** A writing call that an agent has made since its last good cycle. */
export interface StoredCall {
  hash: string;
  tool: string;
  answer: string;
}

export const addStoredCall = (db: Database, agentId: string, call: StoredCall) =>
  db
    .prepare('INSERT INTO swarm_calls (agent_id, hash, tool, answer) VALUES (@agentId, @hash, @tool, @answer)')
    .run({ ...call, agentId });

export const storedCall = (db: Database, agentId: string, hash: string) =>
  db.prepare<string[], StoredCall>('SELECT * FROM swarm_calls WHERE agent_id = ? AND hash = ?').get(agentId, hash);

export const storedCallsOf = (db: Database, agentId: string) =>
  db.prepare<[string], StoredCall>('SELECT * FROM swarm_calls WHERE agent_id = ? ORDER BY rowid').all(agentId);

export const deleteStoredCalls = (db: Database, agentId: string) =>
  db.prepare('DELETE FROM swarm_calls WHERE agent_id = ?').run(agentId);
