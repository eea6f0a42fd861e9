import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { type Actor, type AuditAction, addAudit, eraseFromAudit } from './audit';
import { broadcastMemory, broadcastStale } from './broadcast';
import { DELETED_TITLE, deleteMemoriesIn, insertMemory, type MemoryRow, type NewMemory, updateMemory } from './memory';
import { queueMirror } from './mirror';
import { eraseFromReceipts, markStale } from './receipt';
import { deleteForgottenIn, forgetFacts } from './same-fact';
import { optionsOf, raiseEpoch } from './settings';
import type { Tag } from './tags';
import { countOperation } from './usage';

/** All that follows a change of a memory. `ownRunIds` are the runs that made it, whose receipts stay fresh. */
export function recordChange(
  ctx: ServerContext,
  row: MemoryRow,
  actor: Actor,
  action: AuditAction,
  ownRunIds: string[] = [],
): void {
  const { db } = ctx;
  const { org_id: orgId, tag } = row;
  const isProposal = row.status === 'proposed';
  raiseEpoch(db, orgId);
  addAudit(db, orgId, actor, action, { target: row.title, tag, memoryId: row.id });
  const event = isProposal && action !== 'memory.edit' ? 'memory-proposal' : 'memory-updated';
  broadcastMemory(ctx, orgId, tag, event, 'memory-epoch-bumped');
  if (isProposal || action === 'memory.reject') return;
  for (const receipt of markStale(db, orgId, tag, ownRunIds)) broadcastStale(ctx, receipt, tag);
  if (action !== 'memory.pin') queueMirror(ctx, row);
}

/** Stores a new memory or proposal. Whoever calls it has checked the right. */
export function addMemory(ctx: ServerContext, memory: NewMemory, actor: Actor, ownRunIds?: string[]): MemoryRow {
  return transaction(ctx, () => {
    const row = insertMemory(ctx.db, memory);
    const action = row.status === 'proposed' ? 'propose' : memory.promotedFrom ? 'promote' : 'create';
    countOperation(ctx.db, row.org_id, 'add');
    recordChange(ctx, row, actor, `memory.${action}`, ownRunIds);
    return row;
  });
}

function eraseTitle({ db }: ServerContext, id: string): void {
  eraseFromAudit(db, id);
  eraseFromReceipts(db, id);
}

/**
 * Takes a memory or a proposal out of use for good. One that is out already stays as it is. What only isn't so any more
 * `mayReturn`: it is learned again once it is. So is what has a successor.
 */
export function retireMemory(
  ctx: ServerContext,
  row: MemoryRow,
  actor: Actor,
  { successorId, mayReturn = successorId !== undefined }: { successorId?: string; mayReturn?: boolean } = {},
): void {
  if (row.status !== 'active' && row.status !== 'proposed') return;
  const { db } = ctx;
  const isDeleted = optionsOf(db, row.org_id).archivePolicy === 'delete';
  transaction(ctx, () => {
    if (!mayReturn) forgetFacts(db, row);
    const retired = updateMemory(db, row, {
      superseded_by_id: successorId,
      ...(isDeleted
        ? { status: 'deleted', title: DELETED_TITLE, content: '', evidence: '[]' }
        : { status: 'archived' }),
    })!;
    recordChange(ctx, retired, actor, row.status === 'proposed' ? 'memory.reject' : 'memory.archive');
    if (isDeleted) eraseTitle(ctx, row.id);
  });
}

/** For the transaction that deletes an issue or a swarm. */
export function deleteMemoriesOf(ctx: ServerContext, orgId: string, tag: Tag): void {
  deleteForgottenIn(ctx.db, orgId, tag);
  const ids = deleteMemoriesIn(ctx.db, orgId, tag);
  for (const id of ids) {
    eraseTitle(ctx, id);
    queueMirror(ctx, { id, org_id: orgId, tag, status: 'deleted' });
  }
  if (ids.length === 0) return;
  raiseEpoch(ctx.db, orgId);
  broadcastMemory(ctx, orgId, tag, 'memory-updated', 'memory-epoch-bumped');
}
