import type { BrainUsage } from '../../common/memory';
import type { Database } from '../core/database';

const thisMonth = () => new Date().toISOString().slice(0, 'yyyy-mm'.length);

export function countOperation(db: Database, orgId: string, operation: 'add' | 'search' | 'profile'): void {
  db.prepare('INSERT INTO memory_usage VALUES (?, ?, ?, 1) ON CONFLICT DO UPDATE SET count = count + 1').run(
    orgId,
    thisMonth(),
    operation,
  );
}

export function usageOf(db: Database, orgId: string): BrainUsage {
  const month = thisMonth();
  const counts = db
    .prepare<string[], [string, number]>('SELECT operation, count FROM memory_usage WHERE org_id = ? AND month = ?')
    .raw()
    .all(orgId, month);
  return { month, total: counts.reduce((sum, [, count]) => sum + count, 0), operations: Object.fromEntries(counts) };
}
