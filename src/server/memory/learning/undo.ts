import type { Database } from '../../core/database';
import type { RunRow } from '../../runs/run';
import { takenBackBy } from '../../runs/undone';
import { filesChangedBy, linesChangedBy } from './run-changes';

const POLITE =
  "(?:no|oh|ok|okay|hm+|please|wait|sorry|actually|can|could|would|you|we|i|i['’]d|let['’]s|want|need|like|to|and|but|so|now|then|just|better|rather)";
const WHAT =
  '(?:that|this|it|them|these|those|all|both|everything|of|the|your|my|our|last|latest|previous|recent|changes?|one|two|three|before|too|edits?|commits?|step|work|what|you|we|just|did|have|done|made|back|again|please|now|thanks?|completely|entirely)';
const THING = '(?:that|this|it|them|these|those|things|everything)';
const AS_IT_WAS = `(?:how|what|the way) ${THING} (?:was|were)(?: before)?`;
const UNDOING = [
  `(?:undo|revert|discard|roll ?back)(?:\\W+${WHAT})*`,
  `(?:take|roll|put|change) ${THING} back(?:\\W+${WHAT})*(?: (?:to )?${AS_IT_WAS})?`,
  `go back to ${AS_IT_WAS}`,
].join('|');
const UNDOES = new RegExp(`^\\W*(?:${POLITE}\\W+)*(?:${UNDOING})\\W*$`, 'i');
const BRINGING_BACK = `(?:(?:redo|restore) ${THING}|bring ${THING} back|(?:undo|revert) (?:the|that|your|my|this) (?:undo|revert))(?:\\W+${WHAT})*`;
const BRINGS_BACK = new RegExp(`^\\W*(?:${POLITE}\\W+)*${BRINGING_BACK}\\W*$`, 'i');

const MENTIONS = /^\s*(?:@\S+\s+)+/;
const MAX_LENGTH = 300;

/** Whether a message only wants earlier changes gone. "Revert the footer to two columns" is work of its own. */
const onlyAsksToUndo = (text: string): boolean => text.length < MAX_LENGTH && UNDOES.test(text.replace(MENTIONS, ''));

/** Whether it only wants back what was taken back before. */
const asksToBringBack = (text: string): boolean =>
  text.length < MAX_LENGTH && BRINGS_BACK.test(text.replace(MENTIONS, ''));

/** Whether it names no work of its own, only what was there before. */
export const onlyPointsBack = (text: string): boolean => onlyAsksToUndo(text) || asksToBringBack(text);

/** Whether it wants that too, beside a reason or other work: "Undo that, it broke the build". */
export function asksToUndo(text: string): boolean {
  if (text.length >= MAX_LENGTH) return false;
  const said = text.replace(MENTIONS, '');
  const clauses = said.split(/[.!?;:,\n–—]|\b(?:and|but|because|since|as)\b/i);
  // In "cut, copy, undo" it is a name.
  return said.split(/[.!?\n]/).some(isUndoing) || clauses.some((clause) => /\w\W+\w/.test(clause) && isUndoing(clause));
}
const isUndoing = (words: string) => UNDOES.test(words);

const MAX_STEPS_BACK = 50;
const MAX_COMPARED = 20;

const runsBefore = (db: Database, { id, room_id }: RunRow, limit: number, ofAgent: string | null = null): RunRow[] =>
  db
    .prepare<unknown[], RunRow>(
      `SELECT * FROM runs WHERE room_id = @room_id AND agent_id = ifnull(@ofAgent, agent_id)
         AND rowid < (SELECT rowid FROM runs WHERE id = @id) ORDER BY started_at DESC, rowid DESC LIMIT @limit`,
    )
    .all({ id, room_id, ofAgent, limit });

interface Undoing {
  /** The runs whose changes are gone after this one. */
  undone: RunRow[];
  /** Whether it has done nothing else. */
  isAll: boolean;
}

const bringsBack = (db: Database, undoer: RunRow): Undoing => ({
  undone: [undoer],
  // What that had taken back is wanted after all.
  isAll: takenBackBy(db, undoer.id).length === 0,
});

/** The last runs whose lines a run has put back exactly, in whatever words it was asked to. */
function putBackBy(db: Database, run: RunRow): Undoing | undefined {
  const changed = linesChangedBy(db, run.id);
  if (!changed) return undefined;
  let sum: bigint | null = changed;
  const passed: RunRow[] = [];
  for (const earlier of runsBefore(db, run, MAX_COMPARED)) {
    const lines = linesChangedBy(db, earlier.id);
    if (lines === 0n) continue;
    if (lines !== null && changed + lines === 0n) return bringsBack(db, earlier);
    passed.push(earlier);
    sum = lines === null || sum === null ? null : sum + lines;
    if (sum === 0n) return { undone: passed, isAll: true };
  }
  return undefined;
}

/** The run whose changes an "undo that" takes back: each further one goes one change further back. */
function meantBy(db: Database, run: RunRow): RunRow[] {
  let left = 1;
  const meant = runsBefore(db, run, MAX_STEPS_BACK, run.agent_id).find((earlier) => {
    if (onlyAsksToUndo(earlier.prompt)) left++;
    else if (filesChangedBy(db, earlier).length > 0) left--;
    return left === 0;
  });
  return meant ? [meant] : [];
}

/** What a run has taken back, by its edits or, where they don't tell, by what it was asked for. */
export function undoneBy(db: Database, run: RunRow): Undoing {
  const putBack = putBackBy(db, run);
  if (putBack) return putBack;
  const undoer =
    asksToBringBack(run.prompt) &&
    runsBefore(db, run, MAX_STEPS_BACK, run.agent_id).find(
      ({ id, is_undone }) => !is_undone && takenBackBy(db, id).length > 0,
    );
  if (undoer) return bringsBack(db, undoer);
  return { undone: asksToUndo(run.prompt) ? meantBy(db, run) : [], isAll: onlyAsksToUndo(run.prompt) };
}
