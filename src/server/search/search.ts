import type { Question } from './question';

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

/** The texts that answer a question, the best first. */
export function search(question: Question, options: SearchOptions): SearchHit[] {
  const { index, terms, neighbours, fullWeight } = question;
  const { db, table } = index;
  const { rows, where, params, limitBy, limit, threshold, rerank } = options;
  if (terms.length === 0) return [];
  // Lower is better.
  const score = `bm25(${table}, 2, 1, 1, 0.5)`;
  const matches = `SELECT ${table}.rowid AS rowid, ${limitBy ?? "''"} AS part, ${score} AS score
    FROM ${table} CROSS JOIN ${rows} ON ${rows.split(' ')[1]}.rowid = ${table}.rowid
    WHERE ${table} MATCH @searchMatch AND (${where})`;
  const best = 'ORDER BY score, rowid DESC LIMIT @searchLimit';
  // A few passes that keep only the best take half as long as a window function, which sorts everything.
  const sql = limitBy
    ? `WITH matches AS MATERIALIZED (${matches})
       SELECT value ->> 0 AS rowid, value ->> 1 AS score, part FROM (SELECT DISTINCT part FROM matches) parts, json_each(
         (SELECT json_group_array(json_array(rowid, score))
          FROM (SELECT rowid, score FROM matches WHERE +part = parts.part ${best})))`
    : `${matches} ${best}`;
  const found = new Map(
    db
      .prepare<unknown[], { rowid: number; part: string; score: number }>(sql)
      .all({ ...params, searchMatch: terms.map(({ phrase }) => phrase).join(' OR '), searchLimit: limit + SPARE })
      .map((row) => [row.rowid, { ...row, held: 0 }]),
  );
  if (found.size === 0) return [];

  // The plus keeps it one pass over the matches, where SQLite would else start a search for each row.
  const amongFound = `FROM ${table} WHERE ${table} MATCH ? AND +rowid IN (SELECT value FROM json_each(?))`;
  const rowids = JSON.stringify([...found.keys()]);
  const holders = db.prepare<string[], number>(`SELECT rowid ${amongFound}`).pluck();
  // Whoever takes any hit weighs them by other means.
  for (const { phrase, weight } of threshold > 0 ? terms : []) {
    for (const rowid of holders.all(phrase, rowids)) found.get(rowid)!.held += weight;
  }
  if (rerank && neighbours.length > 0) {
    const near = neighbours.map((pair) => `NEAR(${pair.join(' ')}, 2)`).join(' OR ');
    const scores = db.prepare<string[], [number, number]>(`SELECT rowid, ${score} ${amongFound}`).raw();
    for (const [rowid, more] of scores.all(near, rowids)) found.get(rowid)!.score += NEAR_WEIGHT * more;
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
