import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { drives } from '../rooms/room';
import { addMessage } from '../runs/messages';
import type { RunRow } from '../runs/run';

/** Remembers whether whoever starts a run drives its agent: letting go later must not let them approve its calls. */
export function recordRunDriver(db: Database, { id, agent_id, person_id }: RunRow): void {
  const driverId = person_id && drives(db, person_id, agent_id) ? person_id : null;
  db.prepare('INSERT INTO run_approvals (run_id, driver_id) VALUES (?, ?)').run(id, driverId);
}

export const runDriver = (db: Database, runId: string) =>
  db.prepare<[string], { driver_id: string | null }>('SELECT driver_id FROM run_approvals WHERE run_id = ?').get(runId)
    ?.driver_id ?? undefined;

export function recordRunGate(db: Database, runId: string, hasGate: boolean): void {
  db.prepare('UPDATE run_approvals SET has_gate = ? WHERE run_id = ?').run(+hasGate, runId);
}

/** A tool that was started without a check can't be given one. */
export function noteUngatedRuns(ctx: ServerContext, roomId: string): void {
  const runs = ctx.db
    .prepare<[string], { id: string; agentId: string; label: string }>(
      `SELECT r.id, r.agent_id AS agentId, s.label
       FROM runs r JOIN run_approvals a ON a.run_id = r.id JOIN seats s ON s.id = r.agent_id
       WHERE r.room_id = ? AND r.ended_at IS NULL AND a.has_gate = 0`,
    )
    .all(roomId);
  for (const { id, agentId, label } of runs) {
    const content = `${label} began this run without approvals. They apply from its next run.`;
    addMessage(ctx, { roomId, agentId, role: 'system', content }, { runId: id });
  }
}
