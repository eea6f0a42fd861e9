import { oneLine } from '../../common/shorten';
import type { Database } from '../core/database';
import { hashCode } from '../core/secrets';
import { questionOf } from '../search/question';
import { search } from '../search/search';
import { byStem } from '../search/stems';
import { wordsOf } from '../search/words';
import { type MemoryRow, memoryIndex, type NewMemory, SEARCHED } from './memory';
import { IN_TAGS, type Tag } from './tags';

/** The same thing gets ever new titles, so the title counts only where the text says too little. */
export const gistOf = ({ title, content }: { title: string; content: string }): string =>
  wordsOf(content).length >= 4 ? content : `${title}\n${content}`;

const gistsOf = (row: MemoryRow): string[] => (row.gists ? JSON.parse(row.gists) : [gistOf(row)]);

/**
 * Only a text in the same words is the same fact. One word makes another decision of it ("before", "after"), and an old
 * decision that stands costs more than a fact that is stored twice.
 */
const wordingOf = (gist: string): string =>
  oneLine(gist)
    .toLowerCase()
    .replace(/[.!](?= |$)/g, '');

/** The active memory or the proposal in its scope that says the same. */
export function sameFactIn(db: Database, { orgId, tag, source }: NewMemory, gist: string): MemoryRow | undefined {
  const bySeq = db.prepare<[number], MemoryRow>('SELECT * FROM memories WHERE seq = ?');
  const onIt = search(questionOf(memoryIndex(db, orgId), gist), {
    rows: SEARCHED,
    where: 'm.org_id = @orgId AND m.tag = @tag',
    params: { orgId, tag },
    limit: 20,
    threshold: 0.25,
    rerank: false,
  }).map(({ rowid }) => bySeq.get(rowid)!);
  const same = onIt.find((row) => gistsOf(row).some((other) => wordingOf(other) === wordingOf(gist)));
  // Whoever goes back to Redis after Postgres says something new. Other programs bring the same documents every night.
  const isNews = source !== 'connector' && onIt.some(({ seq }) => seq > (same?.seq ?? 0));
  return isNews ? undefined : same;
}

const hashOf = (orgId: string, text: string) => hashCode(orgId + text);

/** Keeps what it takes to know a memory's facts again, and none of its words. */
export function forgetFacts(db: Database, row: MemoryRow): void {
  const insert = db.prepare("INSERT INTO forgotten_facts (org_id, tag, signature, words) VALUES (?, ?, ?, '[]')");
  for (const gist of gistsOf(row)) insert.run(row.org_id, row.tag, hashOf(row.org_id, wordingOf(gist)));
}

export function isForgotten(db: Database, orgId: string, tags: Tag[], gist: string): boolean {
  // Of what was forgotten before 2027 the stems were kept, each with its weight.
  const stems = [...byStem(wordsOf(gist)).keys()].map((stem) => hashOf(orgId, stem).slice(0, 12));
  return (
    db
      .prepare(
        `SELECT 1 FROM forgotten_facts WHERE org_id = @orgId AND tag ${IN_TAGS}
           AND (signature = @signature OR (SELECT json_group_array(value ->> 0) FROM json_each(words)) = @stems)`,
      )
      .get({
        orgId,
        tags: JSON.stringify(tags),
        signature: hashOf(orgId, wordingOf(gist)),
        stems: JSON.stringify(stems),
      }) !== undefined
  );
}

/** For a scope that is gone. */
export function deleteForgottenIn(db: Database, orgId: string, tag: Tag): void {
  db.prepare('DELETE FROM forgotten_facts WHERE org_id = ? AND tag = ?').run(orgId, tag);
}
