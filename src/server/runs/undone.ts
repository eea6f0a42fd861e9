import type { Database } from '../core/database';

/**
 * Notes that what a run changed is gone, or there again. What it had taken back itself is then there again, or gone. `by`
 * is the run that took it back, where it was one.
 */
export function markUndone(db: Database, runId: string, isUndone: boolean, by?: string): void {
  if (by) db.prepare('UPDATE runs SET undone_by = ? WHERE id = ?').run(by, runId);
  // What took it back before has nothing to do with what does now.
  const { changes } = db
    .prepare(
      'UPDATE runs SET is_undone = @is, undone_by = iif(@is, @by, undone_by) WHERE id = @id AND is_undone <> @is',
    )
    .run({ id: runId, is: +isUndone, by: by ?? null });
  if (changes > 0) for (const id of takenBackBy(db, runId)) markUndone(db, id, !isUndone, runId);
}

/** The runs whose changes a run has taken back, whether or not they have come back since. */
export const takenBackBy = (db: Database, runId: string): string[] =>
  db.prepare<[string], string>('SELECT id FROM runs WHERE undone_by = ?').pluck().all(runId);

/** Whether a message asked for changes that are gone by now, or told of them. */
export const speaksOfUndone = (db: Database, message: { id: string; roomId: string; runId: string | null }): boolean =>
  db
    .prepare<[object], unknown>(
      message.runId
        ? 'SELECT 1 FROM runs WHERE id = @runId AND is_undone = 1'
        : "SELECT 1 FROM runs WHERE room_id = @roomId AND is_undone = 1 AND details ->> '$.messageId' = @id",
    )
    .get(message) !== undefined;

export const areUndone = (db: Database, runIds: string[]): boolean =>
  db
    .prepare<[string], number>(
      'SELECT count(*) FROM runs WHERE id IN (SELECT value FROM json_each(?)) AND is_undone = 1',
    )
    .pluck()
    .get(JSON.stringify(runIds)) === runIds.length;
