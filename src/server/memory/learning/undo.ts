import type { Database } from '../../core/database';
import type { RunRow } from '../../runs/run';
import { filesChangedBy, linesChangedBy, together } from './run-changes';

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

const MENTIONS = /^\s*(?:@\S+\s+)+/;
const MAX_LENGTH = 300;

/** Whether a message only wants earlier changes gone. "Revert the footer to two columns" is work of its own. */
const onlyAsksToUndo = (text: string): boolean => text.length < MAX_LENGTH && UNDOES.test(text.replace(MENTIONS, ''));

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

/**
 * The last runs whose lines a run has put back exactly, in whatever words it was asked to. Null when it brought back what
 * had been taken back: that is wanted after all.
 */
function putBackBy(db: Database, run: RunRow): RunRow[] | null {
  const changed = linesChangedBy(db, run.id);
  if (!changed?.size) return [];
  let sum: typeof changed | null = changed;
  const passed: RunRow[] = [];
  for (const earlier of runsBefore(db, run, MAX_COMPARED)) {
    const lines = linesChangedBy(db, earlier.id);
    if (lines?.size === 0) continue;
    if (lines && together(changed, lines).size === 0) return putBackBy(db, earlier)?.length ? null : [earlier];
    passed.push(earlier);
    sum = lines && sum && together(sum, lines);
    if (sum?.size === 0) return passed;
  }
  return [];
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

/** The runs whose changes are gone after this one, and whether it has done nothing else. */
export function undoneBy(db: Database, run: RunRow): { undone: RunRow[]; isAll: boolean } {
  const putBack = putBackBy(db, run);
  if (!putBack || putBack.length > 0) return { undone: putBack ?? [], isAll: putBack !== null };
  return { undone: asksToUndo(run.prompt) ? meantBy(db, run) : [], isAll: onlyAsksToUndo(run.prompt) };
}
