import { shorten } from '../../common/shorten';
import type { SwarmEvent } from '../../common/swarms';
import type { Database } from '../core/database';

const MAX_MESSAGE = 600;

export const addSwarmEvent = (db: Database, swarmId: string, kind: string, message: string, agentId?: string) =>
  db
    .prepare('INSERT INTO swarm_events (swarm_id, kind, message, agent_id, created_at) VALUES (?, ?, ?, ?, ?)')
    .run(swarmId, kind, shorten(message, MAX_MESSAGE), agentId ?? null, Date.now());

/** Newest first; all of them without a limit. */
export const eventsOf = (db: Database, swarmId: string, limit = -1): SwarmEvent[] =>
  db
    .prepare<unknown[], SwarmEvent>(
      `SELECT 'e' || e.id AS id, kind, message, agent_id AS agentId, created_at AS createdAt
       FROM swarm_events e WHERE swarm_id = ? ORDER BY e.id DESC LIMIT ?`,
    )
    .all(swarmId, limit)
    .map((event) => ({ ...event, agentId: event.agentId ?? undefined }));
