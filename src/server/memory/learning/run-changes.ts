import { setImmediate as nextTurn } from 'node:timers/promises';
import { isEditTool } from '../../../main/worker/events/edit-diffs';
import type { Database } from '../../core/database';
import { sumOfEdits } from '../../runs/edit-lines';
import type { RunRow } from '../../runs/run';

const MAX_FILES = 200;
/** Systems have no longer ones. */
const MAX_PATH = 4096;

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
  const isOfRepository = (path: string) => path.length < MAX_PATH && !/^(?:\/|[a-z]:[/\\])/i.test(path);
  return [...new Set(files.filter(isOfRepository))].slice(0, MAX_FILES);
}

/** What each run changed. Others get a turn after each, since a run may have made thousands of edits. */
export async function* withFiles(db: Database, runs: RunRow[]): AsyncGenerator<{ run: RunRow; files: string[] }> {
  for (const run of runs) {
    yield { run, files: filesChangedBy(db, run) };
    await nextTurn();
  }
}

/** A folder that git doesn't know yet stands for all its files. */
const covers = (path: string | undefined, file: string) =>
  path === file || (path?.endsWith('/') === true && file.startsWith(path));

/**
 * Tells which files are among git's. Sorted, and without those inside a folder, only the last before a file can cover it.
 * No `Set`: long texts of one length share a hash, and a machine may name thousands of them.
 */
export function lookUpIn(paths: string[]): (file: string) => boolean {
  const sorted: string[] = [];
  for (const path of paths.toSorted()) if (!covers(sorted.at(-1), path)) sorted.push(path);
  return (file) => {
    let [from, to] = [0, sorted.length];
    while (from < to) {
      const middle = (from + to) >> 1;
      if (sorted[middle]! <= file) from = middle + 1;
      else to = middle;
    }
    return covers(sorted[from - 1], file);
  };
}

/** What a run's edits come to: zero when nothing of them is left. Null where that isn't known. */
export function linesChangedBy(db: Database, runId: string): bigint | null {
  const edits = db.prepare<[string], string>('SELECT lines FROM edits WHERE run_id = ?').pluck().all(runId);
  return edits.includes('') ? null : sumOfEdits(edits);
}
