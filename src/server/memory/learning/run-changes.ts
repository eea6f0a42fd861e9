import { isEditTool } from '../../../main/worker/events/edit-diffs';
import type { Database } from '../../core/database';
import { sumOfEdits } from '../../runs/edit-lines';
import type { RunRow } from '../../runs/run';

const MAX_FILES = 200;

interface Edit {
  path: string;
  tool: string;
}

/** The edits of a run that nobody took back. It goes by the tool, since a diff may come after the run's end. */
const editsOf = (db: Database, runId: string): Edit[] =>
  db
    .prepare<[string], Edit>(
      `SELECT path, ifnull(body ->> '$.toolName', '') AS tool FROM messages
       WHERE run_id = ? AND path IS NOT NULL AND body ->> '$.status' = 'done' AND body ->> '$.reverted' IS NULL`,
    )
    .all(runId)
    .filter(({ tool }) => isEditTool(tool));

/** The files that a run's edits changed, from its folder. */
export function filesChangedBy(db: Database, { id, folder }: Pick<RunRow, 'id' | 'folder'>): string[] {
  const isInside = (path: string) => path.startsWith(`${folder}/`) || path.startsWith(`${folder}\\`);
  const files = editsOf(db, id).map(({ path }) => (isInside(path) ? path.slice(folder.length + 1) : path));
  // What lies outside its folder, such as a plan, is no part of the repository.
  return [...new Set(files)].filter((path) => !/^(?:\/|[a-z]:[/\\])/i.test(path)).slice(0, MAX_FILES);
}

/** A folder that git doesn't know yet stands for all its files. */
export const isAmong = (paths: Set<string>, file: string) =>
  paths.has(file) || [...paths].some((path) => path.endsWith('/') && file.startsWith(path));

/** What a run's edits come to: zero when nothing of them is left. Null where that isn't known. */
export function linesChangedBy(db: Database, runId: string): bigint | null {
  const edits = db.prepare<[string], string>('SELECT lines FROM edits WHERE run_id = ?').pluck().all(runId);
  return edits.includes('') ? null : sumOfEdits(edits);
}
