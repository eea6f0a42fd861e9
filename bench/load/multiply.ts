import { messageIndex } from '../../src/server/ask/capture/captured';
import type { Database } from '../../src/server/core/database';
import { memoryIndex } from '../../src/server/memory/memory';
import { indexText } from '../../src/server/search/search-index';
import { allRows, columnsOf, type Row, type Rows, traceRows } from '../../src/server/testing/every-table';
import { words } from '../support/made-up-words';

/** Stands in a text for that many words, which are others in each copy. `which` keeps two such places apart. */
export const madeUp = (count: number, which: number | string = '') => `w${count}words${which}`;

type Swap = (copy: number) => string;
/** What a copy has in a column. */
type Column = (copy: number, ageMs: number) => unknown;

const FIRST_TIME = 1_600_000_000_000;

/** The real row's text with other ids, words and times. */
function textColumn(text: string, swaps: Map<string, Swap>): Column {
  const pattern = new RegExp(`(${[...swaps.keys()].join('|')})|\\bw(\\d+)words\\w*|\\b(1[6-9]\\d{11})\\b`, 'g');
  const pieces: (string | ((copy: number, ageMs: number) => string))[] = [];
  let end = 0;
  for (const { 0: whole, 1: id, 2: count, 3: time, index } of text.matchAll(pattern)) {
    pieces.push(text.slice(end, index));
    if (id) pieces.push(swaps.get(id)!);
    else if (count) pieces.push(() => words(Number(count)).join(' '));
    else pieces.push((_, ageMs) => String(Number(time) - ageMs));
    end = index + whole.length;
  }
  if (pieces.length === 0) return () => text;
  pieces.push(text.slice(end));
  return (copy, ageMs) => pieces.map((piece) => (typeof piece === 'string' ? piece : piece(copy, ageMs))).join('');
}

/** A record's rows in all tables, and the ids of their own that they have. */
export function recordOf(db: Database, id: string): { rows: Rows; ids: string[] } {
  const ids = new Set([id]);
  return { rows: traceRows(db, allRows(db), ids), ids: [...ids] };
}

export interface Copies {
  count: number;
  /** They are spread over this time before the real one. */
  spanMs: number;
  /** What else differs from copy to copy, such as the people. */
  swaps?: Record<string, Swap>;
  /** Which of the rows a copy has. All, where it doesn't say. */
  has?: (table: string, row: Row, copy: number) => boolean;
}

/** Adds copies of a record with all that belongs to it. */
export function multiply(db: Database, { rows, ids }: ReturnType<typeof recordOf>, copies: Copies): void {
  const { count, spanMs, swaps = {}, has = () => true } = copies;
  const swapped = new Map<string, Swap>([
    ...ids.map((id) => [id, (copy: number) => `${id}${copy.toString(36)}`] as const),
    ...Object.entries(swaps),
  ]);
  const templates = Object.entries(rows)
    .filter(([table]) => !table.endsWith('_index'))
    .flatMap(([table, each]) => {
      const all = columnsOf(db, table);
      const isRowid = ({ pk, type }: (typeof all)[number]) =>
        pk > 0 && type === 'INTEGER' && !all.some((other) => other.pk > 1);
      const names = all.filter((column) => !isRowid(column)).map(({ name }) => name);
      const insert = db.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`);
      const columnOf = (value: unknown): Column => {
        if (typeof value === 'string') return textColumn(value, swapped);
        return typeof value === 'number' && value > FIRST_TIME ? (_, ageMs) => value - ageMs : () => value;
      };
      return each.map((row) => ({ table, row, insert, columns: names.map((name) => columnOf(row[name])) }));
    });
  for (let copy = 1; copy <= count; copy++) {
    const ageMs = Math.floor((spanMs * copy) / count);
    for (const { table, row, insert, columns } of templates) {
      if (has(table, row, copy)) insert.run(...columns.map((column) => column(copy, ageMs)));
    }
  }
}

/** The copied rows' places in the search indexes, which hold no text that could be copied. */
export function indexCopies(db: Database): void {
  const memories = db.prepare<[], { seq: number; org_id: string; title: string; content: string; author_name: string }>(
    'SELECT * FROM memories WHERE seq NOT IN (SELECT rowid FROM memory_index)',
  );
  for (const { seq, org_id, title, content, author_name } of memories.all()) {
    indexText(memoryIndex(db, org_id), seq, { title, body: content, about: author_name });
  }
  const messages = db.prepare<[], { seq: number; org_id: string; content: string; author_name: string }>(
    `SELECT c.seq, r.org_id, m.body ->> 'content' AS content, c.author_name FROM captured_messages c
     JOIN messages m ON m.id = c.message_id JOIN rooms r ON r.id = c.room_id
     WHERE c.seq NOT IN (SELECT rowid FROM message_index)`,
  );
  let near = '';
  for (const { seq, org_id, content, author_name } of messages.all()) {
    indexText(messageIndex(db, org_id), seq, { body: content, about: author_name, near });
    near = content;
  }
}
