import type { Database } from '../core/database';
import { readAside } from '../core/read-aside';
import type { Question } from './question';
import { knownCount, ownTexts, type SearchIndex } from './search-index';

export interface SearchOptions {
  /** The table whose rowids the index has, with a name for the other parts: "memories m". `INDEXED BY` may follow. */
  rows: `${string} ${string}`;
  /** Scopes, status and rights, with named parameters. They count before the limit. */
  where: string;
  params: Record<string, unknown>;
  /** An expression. With it the limit holds for each of its values. */
  limitBy?: string;
  limit: number;
  /** The least similarity. */
  threshold: number;
  /** Whether words that stand together, as in the question, count for more. */
  rerank: boolean;
}

export interface SearchHit {
  rowid: number;
  /** From 0 to 1: how much of the question the text holds. 0 where the threshold is. */
  similarity: number;
}

/** How many more than are wanted may still move up by the rerank, or stand in for those below the threshold. */
const SPARE = 50;
const NEAR_WEIGHT = 0.2;

/** A statement with its values, whose rows come back. */
type Read = [sql: string, ...values: unknown[]];

/** The texts that answer a question, the best first. */
export function search(question: Question, options: SearchOptions): SearchHit[] {
  const reading = hitsOf(question, options);
  let next = reading.next([]);
  while (!next.done) {
    const [sql, ...values] = next.value;
    next = reading.next(question.index.db.prepare<unknown[], never>(sql).all(...values));
  }
  return next.value;
}

/** The same on the thread that only reads. A large workspace has hundreds of thousands of texts to weigh. */
export async function searchAside(question: Question, options: SearchOptions): Promise<SearchHit[]> {
  const reading = hitsOf(question, options);
  let next = reading.next([]);
  while (!next.done) next = reading.next(await readAside(question.index.db, ...next.value));
  return next.value;
}

/** How many texts each table has, which takes a look at each of them. */
const sizes = new WeakMap<Database, Map<string, { texts: number; until: number }>>();
const SIZE_FOR_MS = 10_000;

/** Whether most texts are the workspace's own. It only chooses between two ways to the same hits. */
function* areMostlyOwn(index: SearchIndex): Generator<Read, boolean, never[]> {
  const { db, table } = index;
  const own = knownCount(index, ownTexts(index));
  if (!own) return false;
  const known = sizes.get(db) ?? new Map<string, { texts: number; until: number }>();
  sizes.set(db, known);
  if ((known.get(table)?.until ?? 0) < Date.now()) {
    const all: { texts: number }[] = yield [`SELECT count(*) AS texts FROM ${table}_docsize`];
    known.set(table, { texts: all[0]!.texts, until: Date.now() + SIZE_FOR_MS });
  }
  return 2 * own > known.get(table)!.texts;
}

function* hitsOf(question: Question, options: SearchOptions): Generator<Read, SearchHit[], never[]> {
  const { index, terms, neighbours, fullWeight } = question;
  const { table } = index;
  const { rows, where, params, limitBy, limit, threshold, rerank } = options;
  // A text that holds only the lightest words, which most texts may hold, stays below the threshold.
  const needed = [...terms];
  for (let rest = threshold * fullWeight; needed.length > 0 && needed.at(-1)!.weight < rest; ) {
    rest -= needed.pop()!.weight;
  }
  if (needed.length === 0) return [];
  // Lower is better.
  const score = `bm25(${table}, 2, 1, 1, 0.5)`;
  // Picking them out first would take longer than it spares.
  const isMostlyOwn = yield* areMostlyOwn(index);
  const isAnyHit = isMostlyOwn && needed.length === terms.length;
  // Before the conditions look up each row. In the match itself it would count for the score.
  const mayCount = isAnyHit || `+${table}.rowid IN (SELECT rowid FROM ${table} WHERE ${table} MATCH @searchNeeded)`;
  const matches = `SELECT ${table}.rowid AS rowid, ${limitBy ?? "''"} AS part, ${score} AS score
    FROM ${table} CROSS JOIN ${rows} ON ${rows.split(' ')[1]}.rowid = ${table}.rowid
    WHERE ${table} MATCH @searchMatch AND ${mayCount} AND (${where})`;
  const best = 'ORDER BY score, rowid DESC LIMIT @searchLimit';
  // A few passes that keep only the best take half as long as a window function, which sorts everything.
  const sql = limitBy
    ? `WITH matches AS MATERIALIZED (${matches})
       SELECT value ->> 0 AS rowid, value ->> 1 AS score, part FROM (SELECT DISTINCT part FROM matches) parts, json_each(
         (SELECT json_group_array(json_array(rowid, score))
          FROM (SELECT rowid, score FROM matches WHERE +part = parts.part ${best})))`
    : `${matches} ${best}`;
  const anyOf = (its: typeof terms) => its.map(({ phrase }) => phrase).join(' OR ');
  const searchMatch = anyOf(terms);
  const searchNeeded = `(${anyOf(needed)})${isMostlyOwn ? '' : ` AND ${ownTexts(index)}`}`;
  const matching: { rowid: number; part: string; score: number }[] = yield [
    sql,
    { ...params, searchMatch, searchNeeded, searchLimit: limit + SPARE },
  ];
  const found = new Map(matching.map((row) => [row.rowid, { ...row, held: 0 }]));
  if (found.size === 0) return [];

  // The plus keeps it one pass over the matches, where SQLite would else start a search for each row.
  const isFound = `+${table}.rowid IN (SELECT value FROM json_each(@rowids))`;
  const rowids = JSON.stringify([...found.keys()]);
  // Whoever takes any hit weighs them by other means.
  if (threshold > 0) {
    const phrases = terms.map(({ phrase }) => (isMostlyOwn ? phrase : `${phrase} AND ${ownTexts(index)}`));
    const holders: { term: number; rowid: number }[] = yield [
      `SELECT key AS term, ${table}.rowid FROM json_each(@phrases) CROSS JOIN ${table}
         WHERE ${table} MATCH value AND ${isFound}`,
      { phrases: JSON.stringify(phrases), rowids },
    ];
    for (const { term, rowid } of holders) found.get(rowid)!.held += terms[term]!.weight;
  }
  if (rerank && neighbours.length > 0) {
    const near = neighbours.map((pair) => `NEAR(${pair.join(' ')}, 2)`).join(' OR ');
    const scores: { rowid: number; more: number }[] = yield [
      `SELECT rowid, ${score} AS more FROM ${table} WHERE ${table} MATCH @near AND ${isFound}`,
      { near, rowids },
    ];
    for (const { rowid, more } of scores) found.get(rowid)!.score += NEAR_WEIGHT * more;
  }

  const taken = new Map<string, number>();
  return [...found.values()]
    .sort((a, b) => a.score - b.score || b.rowid - a.rowid)
    .flatMap(({ rowid, part, held }) => {
      const similarity = Math.min(1, held / fullWeight);
      const count = taken.get(part) ?? 0;
      if (similarity < threshold || count >= limit) return [];
      taken.set(part, count + 1);
      return { rowid, similarity };
    });
}
