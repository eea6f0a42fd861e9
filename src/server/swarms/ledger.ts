import type { SwarmLedger } from '../../common/swarms';
import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';

const EMPTY = { revision: 0, planMd: '', factsMd: '', guessesMd: '', openQuestionsMd: '', progress: null };

export function ledgerOf(db: Database, swarmId: string): SwarmLedger | null {
  const body = db.prepare<[string], string>('SELECT body FROM swarm_ledgers WHERE swarm_id = ?').pluck().get(swarmId);
  return body ? JSON.parse(body) : null;
}

/** Answers the new revision. */
export function reviseLedger(db: Database, swarmId: string, changes: Partial<SwarmLedger>): number {
  const old = ledgerOf(db, swarmId) ?? EMPTY;
  const ledger: SwarmLedger = { ...old, ...changes, revision: old.revision + 1, updatedAt: Date.now() };
  putRow(db, 'swarm_ledgers', { swarm_id: swarmId, body: JSON.stringify(ledger) });
  return ledger.revision;
}
