import { isEditTool } from '../../../main/worker/events/edit-diffs';
import type { Database } from '../../core/database';
import type { RunRow } from '../../runs/run';

const MAX_FILES = 200;
/** Longer diffs would hold everybody up. */
const MAX_PATCH = 200_000;

interface Edit {
  path: string;
  tool: string;
  patch: string | null;
}

/** The edits of a run that nobody took back. It goes by the tool, since a diff may come after the run's end. */
const editsOf = (db: Database, runId: string, patch = 'NULL'): Edit[] =>
  db
    .prepare<[string], Edit>(
      `SELECT path, ifnull(body ->> '$.toolName', '') AS tool, ${patch} AS patch FROM messages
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

/** How often each line of each file came, less how often it went. */
export type ChangedLines = Map<string, number>;

/** What two changes come to, one after the other. */
export function together(first: ChangedLines, next: Iterable<[string, number]>): ChangedLines {
  const sum = new Map(first);
  for (const [line, times] of next) {
    const count = (sum.get(line) ?? 0) + times;
    if (count === 0) sum.delete(line);
    else sum.set(line, count);
  }
  return sum;
}

function linesIn({ path, patch }: Edit): [string, number][] {
  let isText = false;
  return patch!.split('\n').flatMap((line): [string, number][] => {
    if (line.startsWith('@@')) isText = true;
    else if (line.startsWith('diff --git ')) isText = false;
    else if (isText && /^[+-]/.test(line)) return [[`${path}\n${line.slice(1)}`, line.startsWith('+') ? 1 : -1]];
    return [];
  });
}

/** What a run's edits come to. Null where that isn't known. */
export function linesChangedBy(db: Database, runId: string): ChangedLines | null {
  const edits = editsOf(db, runId, `iif(length(body ->> '$.diffPatch') <= ${MAX_PATCH}, body ->> '$.diffPatch', NULL)`);
  return edits.every(({ patch }) => patch) ? together(new Map(), edits.flatMap(linesIn)) : null;
}
