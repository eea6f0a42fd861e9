import type { SwarmArtifact } from '../../common/swarms';
import type { Database } from '../core/database';
import { hashCode, newId } from '../core/secrets';

export const artifactsOf = (db: Database, swarmId: string) =>
  db
    .prepare<[string], SwarmArtifact>(
      `SELECT id, name, kind, size, agent_id AS agentId, updated_at AS updatedAt
       FROM swarm_artifacts WHERE swarm_id = ? ORDER BY rowid`,
    )
    .all(swarmId);

/** Empty for one that is gone. */
export const artifactContent = (db: Database, id: string): string =>
  db.prepare<[string], string>('SELECT content FROM swarm_artifacts WHERE id = ?').pluck().get(id) ?? '';

/** Stands for the report's text; null while there is none. */
export const reportHash = (db: Database, swarmId: string): string | null =>
  db
    .prepare<[string], string>("SELECT hash FROM swarm_artifacts WHERE swarm_id = ? AND kind = 'report'")
    .pluck()
    .get(swarmId) ?? null;

type NewArtifact = Pick<SwarmArtifact, 'name' | 'kind'> & { agentId: string; content: string };

/** Takes the place of the one with its name, and a report that of the report. */
export function putArtifact(db: Database, swarmId: string, artifact: NewArtifact): void {
  const { content } = artifact;
  const values = { ...artifact, swarmId, size: Buffer.byteLength(content), hash: hashCode(content), now: Date.now() };
  const replaced = db
    .prepare<[object], string>(
      `DELETE FROM swarm_artifacts WHERE swarm_id = @swarmId AND (name = @name OR kind = 'report' AND @kind = 'report')
       RETURNING id`,
    )
    .pluck()
    .all(values);
  db.prepare(
    `INSERT INTO swarm_artifacts (id, swarm_id, name, kind, size, hash, agent_id, updated_at, content)
     VALUES (@id, @swarmId, @name, @kind, @size, @hash, @agentId, @now, @content)`,
  ).run({ ...values, id: replaced[0] ?? newId('art_') });
}
