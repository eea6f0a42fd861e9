import type { FastifyRequest } from 'fastify';
import type { Database } from '../core/database';
import { Failure } from '../core/failure';
import { hashCode, newCode } from '../core/secrets';
import type { RunRow } from './run';

/** The secret by which a run's own tools speak to this server. It ends with the run; only its hash is kept. */
export function issueRunToken(db: Database, run: RunRow): string {
  const token = newCode();
  db.prepare('UPDATE runs SET token_hash = ? WHERE id = ?').run(hashCode(token), run.id);
  return token;
}

/** For routes that a run's own tools use: nobody else gets as far as sending a body. */
export const forRunsOnly = (db: Database) => ({
  config: { open: true },
  onRequest: async (request: FastifyRequest) => void callingRun(db, request),
});

/** The run behind a request of an agent's tool. */
export function callingRun(db: Database, { headers }: FastifyRequest): RunRow {
  const token = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1] ?? '';
  const run = db
    .prepare<[string], RunRow>('SELECT * FROM runs WHERE token_hash = ? AND ended_at IS NULL')
    .get(hashCode(token));
  if (!run) throw new Failure(401, 'This run is over.');
  return run;
}
