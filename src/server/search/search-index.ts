import type { Database } from '../core/database';
import { byStem, TOKENIZER } from './stems';
import { wordsOf } from './words';

/** One workspace's part of a full-text table. The table's name becomes part of statements, so it is written in the code. */
export interface SearchIndex {
  db: Database;
  table: string;
  /** What a word weighs depends on this workspace's texts alone. Keeping others' texts out of the hits is up to `where`. */
  orgId: string;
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
const COMMON = 30;
const MAX_DRIFT = 0.02;
const commonWords = new WeakMap<Database, Map<string, { total: number; counts: Map<string, number> }>>();

/** Says in how many texts a phrase of the query language occurs, and what it weighs for that. */
export function weigher({ db, table, orgId }: SearchIndex): (phrase: string) => { count: number; weight: number } {
  const countOf = db.prepare<[string], number>(`SELECT count(*) FROM ${table} WHERE ${table} MATCH ?`).pluck();
  const mark = `"${markOf(orgId)}"`;
  const total = countOf.get(mark)!;
  const parts = commonWords.get(db) ?? new Map();
  const cached = parts.get(table + mark);
  const common = cached && Math.abs(cached.total - total) <= total * MAX_DRIFT ? cached : { total, counts: new Map() };
  commonWords.set(db, parts.set(table + mark, common));
  return (phrase) => {
    const count: number = common.counts.get(phrase) ?? countOf.get(`${phrase} AND ${mark}`)!;
    if (count >= COMMON) common.counts.set(phrase, count);
    return { count, weight: Math.log((total + 100) / Math.max(count, 1)) };
  };
}

/** The weight of each word of a text, by its stem. */
export type WeightedWords = Map<string, number>;

const MAX_WEIGHED = 400;

/** For comparing texts with `cosine`. The function that it answers asks for each word only once. */
export function wordWeights(index: SearchIndex): (text: string) => WeightedWords {
  const weigh = weigher(index);
  const known: WeightedWords = new Map();
  return (text) =>
    new Map(
      [...byStem([...new Set(wordsOf(text))].slice(0, MAX_WEIGHED))].map(([stem, word]) => {
        if (!known.has(stem)) known.set(stem, weigh(`"${word}"`).weight);
        return [stem, known.get(stem)!];
      }),
    );
}

/** How alike two texts are, from 0 to 1. A word that both hold weighs what the first says. */
export function cosine(first: WeightedWords, second: WeightedWords): number {
  let [shared, onlyFirst, onlySecond] = [0, 0, 0];
  for (const [stem, weight] of first) {
    if (second.has(stem)) shared += weight ** 2;
    else onlyFirst += weight ** 2;
  }
  for (const [stem, weight] of second) if (!first.has(stem)) onlySecond += weight ** 2;
  return shared && shared / Math.sqrt((shared + onlyFirst) * (shared + onlySecond));
}
