import type { Database } from '../core/database';
import { readAside } from '../core/read-aside';
import { TOKENIZER } from './stems';
import { wordsOf } from './words';

/** One workspace's part of a full-text table. The table's name becomes part of statements, so it is written in the code. */
export interface SearchIndex {
  db: Database;
  table: string;
  /** What a word weighs depends on this workspace's texts alone. Keeping others' texts out of the hits is up to `where`. */
  orgId: string;
  /** In how many texts phrases occur, where `counted` has asked before. */
  counts?: ReadonlyMap<string, number>;
}

/** A word that all texts of a workspace hold. It begins with a private-use character, which no other word can hold. */
const markOf = (orgId: string) => `\ue000${orgId.replace(/[^a-z0-9]/gi, '')}`;

export interface IndexedText {
  title?: string;
  body: string;
  /** Who wrote it, when (`dayOf`), and what it is. */
  about?: string;
  /** Of a message, its neighbours. */
  near?: string;
}

/** The migration that makes an index. Servers have run it, so it stays as it is. */
export const createIndexSql = (table: string) =>
  `CREATE VIRTUAL TABLE ${table} USING fts5(title, body, about, near, content='', contentless_delete=1, tokenize='${TOKENIZER}');`;

/** In place of what the row had. Call it in the transaction that changes the text. */
export function indexText({ db, table, orgId }: SearchIndex, rowid: number, text: IndexedText): void {
  const [title, body, about, near] = [text.title, text.body, text.about, text.near].map((part) =>
    wordsOf(part ?? '').join(' '),
  );
  db.prepare(`INSERT OR REPLACE INTO ${table} (rowid, title, body, about, near) VALUES (?, ?, ?, ?, ?)`).run(
    BigInt(rowid),
    title,
    body,
    `${about} ${markOf(orgId)}`,
    near,
  );
}

export function unindexText({ db, table }: SearchIndex, rowid: number): void {
  db.prepare(`DELETE FROM ${table} WHERE rowid = ?`).run(rowid);
}

/** Counting takes as long as a word is common, and a few texts more or less don't change such a word's weight. */
const COMMON = 1000;
const COMMON_FOR_MS = 60_000;
const MAX_KNOWN = 20_000;
const commonWords = new WeakMap<Database, Map<string, { count: number; until: number }>>();

/** The counts of common phrases that are still good enough. */
function commonIn({ db, table, orgId }: SearchIndex) {
  if (!commonWords.has(db)) commonWords.set(db, new Map());
  const known = commonWords.get(db)!;
  const keyOf = (phrase: string) => `${table} ${orgId} ${phrase}`;
  return {
    get(phrase: string): number | undefined {
      const found = known.get(keyOf(phrase));
      return found && found.until > Date.now() ? found.count : undefined;
    },
    add(phrase: string, count: number): void {
      if (count < COMMON) return;
      if (known.size > MAX_KNOWN) known.clear();
      known.set(keyOf(phrase), { count, until: Date.now() + COMMON_FOR_MS });
    },
  };
}

/** In how many texts a phrase occurs, where that was counted already. */
export const knownCount = (index: SearchIndex, phrase: string): number | undefined =>
  index.counts?.get(phrase) ?? commonIn(index).get(phrase);

/** Of a text that is weighed, the characters and words that count. */
export const MAX_READ = 50_000;
const MAX_WEIGHED = 400;

/** A word as the index is asked for it. Words hold no quotes, so nothing typed is ever query syntax. */
export const phraseOf = (word: string) => `"${word}"`;

const MIN_PREFIX = 4;

/** What finds all texts of the index's workspace. */
export const ownTexts = ({ orgId }: Pick<SearchIndex, 'orgId'>) => phraseOf(markOf(orgId));

/** For a word that no text holds: those that begin with it. */
export const prefixOf = (word: string): string | undefined =>
  word.length >= MIN_PREFIX && /\p{L}/u.test(word) ? `${phraseOf(word)}*` : undefined;

/**
 * The index with the counts of all words of these texts, read on a thread of its own: in a large workspace that takes
 * long, and whoever weighs the words then needn't.
 */
export async function counted(index: SearchIndex, texts: string[]): Promise<SearchIndex> {
  const { db, table } = index;
  const mark = ownTexts(index);
  const common = commonIn(index);
  const counts = new Map(index.counts);
  async function count(phrases: string[]): Promise<void> {
    const unknown = phrases.filter((phrase) => {
      const known = counts.get(phrase) ?? common.get(phrase);
      if (known !== undefined) counts.set(phrase, known);
      return known === undefined;
    });
    if (unknown.length === 0) return;
    const rows = await readAside<{ phrase: string; count: number }>(
      db,
      `SELECT value AS phrase, (SELECT count(*) FROM ${table} WHERE ${table} MATCH value || ' AND ' || @mark) AS count
       FROM json_each(@phrases)`,
      { phrases: JSON.stringify(unknown), mark },
    );
    for (const row of rows) {
      counts.set(row.phrase, row.count);
      common.add(row.phrase, row.count);
    }
  }
  const wordsIn = (text: string) => [...new Set(wordsOf(text.slice(0, MAX_READ)))].slice(0, MAX_WEIGHED);
  const words = [...new Set(texts.flatMap(wordsIn))];
  await count([mark, ...words.map(phraseOf)]);
  const prefixes = words.flatMap((word) => (counts.get(phraseOf(word)) === 0 && prefixOf(word)) || []);
  if (prefixes.length > 0) await count(prefixes);
  return { ...index, counts };
}

/** Says in how many texts a phrase of the query language occurs, and what it weighs for that. */
export function weigher(index: SearchIndex): (phrase: string) => { count: number; weight: number } {
  const { db, table } = index;
  const mark = ownTexts(index);
  const counting = db.prepare<[string], number>(`SELECT count(*) FROM ${table} WHERE ${table} MATCH ?`).pluck();
  function countOf(phrase: string): number {
    const known = knownCount(index, phrase);
    if (known !== undefined) return known;
    const count = counting.get(`${phrase} AND ${mark}`)!;
    commonIn(index).add(phrase, count);
    return count;
  }
  const total = countOf(mark);
  return (phrase) => {
    const count = countOf(phrase);
    return { count, weight: Math.log((total + 100) / Math.max(count, 1)) };
  };
}
