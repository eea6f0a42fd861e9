import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { deleteJobsOf } from '../jobs/transitions';
import { removeRoomFiles } from '../uploads/file-store';
import { AUTOMATION_UPLOADS } from '../uploads/run-attachment';
import { clearFilesLater } from '../workspaces/clearing';
import { type AutomationRow, updateAutomation } from './automation';
import { cancelRuns } from './transitions';
import { deleteUploadsIn, nameFiles } from './uploads';
import { wakeClock } from './wake';

const RUNS_AT_ONCE = 20;

/** It is gone at once; its history, which may be long, goes bit by bit. */
export function deleteAutomation(ctx: ServerContext, { id, owner_id }: AutomationRow): void {
  const { db } = ctx;
  transaction(ctx, () => {
    updateAutomation(db, id, { is_deleted: 1, enabled: 0 });
    cancelRuns(ctx, id, 'The automation was deleted.');
    nameFiles(db, owner_id, id, '');
    db.prepare('DELETE FROM automation_triggers WHERE automation_id = ?').run(id);
    wakeClock(ctx);
  });
}

/** For a workspace that is being deleted. Its deleted automations may not have been cleared away yet. */
export function endAutomationsIn({ db }: ServerContext, orgId: string): void {
  const ids = db.prepare<[string], string>('SELECT id FROM automations WHERE org_id = ?').pluck().all(orgId);
  const ofThese = 'automation_id IN (SELECT value FROM json_each(?))';
  // What the clock would come back to.
  for (const open of [
    'automation_runs WHERE step IS NOT NULL',
    'automation_deliveries WHERE next_try_at IS NOT NULL',
  ]) {
    db.prepare(`DELETE FROM ${open} AND ${ofThese}`).run(JSON.stringify(ids));
  }
  clearFilesLater(db, [...ids, ...deleteUploadsIn(db, orgId).map((id) => `${AUTOMATION_UPLOADS}/${id}`)]);
}

/** Removes some of a deleted automation's history, and has the clock come back for more. What stands in a room stays. */
export function removeSomeHistory(ctx: ServerContext): void {
  const { db } = ctx;
  const id = db.prepare<[], string>('SELECT id FROM automations WHERE is_deleted = 1').pluck().get();
  if (!id) return;
  transaction(ctx, () => {
    const runIds = db
      .prepare<[string], string>(
        `DELETE FROM automation_runs WHERE seq IN (
           SELECT seq FROM automation_runs WHERE automation_id = ? LIMIT ${RUNS_AT_ONCE}) RETURNING id`,
      )
      .pluck()
      .all(id);
    for (const runId of runIds) {
      deleteJobsOf(ctx, runId);
      db.prepare('DELETE FROM action_drafts WHERE room_id = ?').run(runId);
    }
    wakeClock(ctx);
    if (runIds.length > 0) return;
    db.prepare('DELETE FROM automations WHERE id = ?').run(id);
    removeRoomFiles(ctx, id);
  });
}
