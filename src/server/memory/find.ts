import type { SimilarMemoryHit } from '../../common/memory';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { areUndone } from '../runs/undone';
import { clip } from '../search/passages';
import { type Question, questionOf } from '../search/question';
import { type SearchOptions, searchAside } from '../search/search';
import { counted } from '../search/search-index';
import { likeness, stemsOf } from '../search/stems';
import { type MemoryRow, memoryById, memoryIndex, SEARCHED } from './memory';
import { isPrivate, isTeamWide, mayLeave, type Reader, readableTags } from './reader';
import { optionsOf, supermemoryKey } from './settings';
import { type OutsideHit, searchSupermemory, supermemoryPatience } from './supermemory';
import { IN_TAGS, type Tag } from './tags';
import { countOperation } from './usage';

/** A memory of ours, or without `row` a document that one of Supermemory's connectors brought. */
export interface Found {
  id: string;
  tag: Tag;
  title: string;
  content: string;
  row?: MemoryRow;
  /** It tells of changes that were taken back since. */
  isUndone?: boolean;
  /** Whose folder alone has its changes, in words. */
  onlyIn?: string;
  /** What its thread decided since, which its text holds, too. */
  said?: MemoryRow[];
}

/** Whether a note still tells, in its own words, of work that was undone. Those that people pinned stay in force. */
export function tellsOfUndone(db: Database, { run_ids, gists }: Pick<MemoryRow, 'run_ids' | 'gists'>): boolean {
  return run_ids !== null && gists !== null && areUndone(db, JSON.parse(run_ids));
}

export const foundOf = (db: Database, row: MemoryRow): Found => ({
  id: row.id,
  tag: row.tag,
  title: row.title,
  content: row.content,
  row,
  isUndone: tellsOfUndone(db, row),
});

/** The active memories of these scopes that answer a question to `memoryIndex`, the best first. */
export async function searchMemories(
  db: Database,
  orgId: string,
  tags: Tag[],
  question: Question,
  options: Pick<SearchOptions, 'limit' | 'limitBy' | 'threshold' | 'rerank'> & Partial<Pick<SearchOptions, 'params'>>,
): Promise<(MemoryRow & { similarity: number })[]> {
  countOperation(db, orgId, 'search');
  const bySeq = db.prepare<[number], MemoryRow>('SELECT * FROM memories WHERE seq = ?');
  const hits = await searchAside(question, {
    ...options,
    rows: SEARCHED,
    where: `m.org_id = @orgId AND m.status = 'active' AND +m.tag ${IN_TAGS}`,
    params: { ...options.params, orgId, tags: JSON.stringify(tags) },
  });
  return hits.flatMap(({ rowid, similarity }) => {
    const row = bySeq.get(rowid);
    // It may have been retired meanwhile.
    return row?.status === 'active' ? [{ ...row, similarity }] : [];
  });
}

/** What Supermemory finds in time, where the workspace has a key. It never fails. */
export async function searchOutside(
  ctx: ServerContext,
  orgId: string,
  tags: Tag[],
  text: string,
): Promise<OutsideHit[]> {
  const key = supermemoryKey(ctx, orgId);
  if (!key || !text.trim()) return [];
  const options = optionsOf(ctx.db, orgId);
  const searchIn = (tag: Tag) =>
    searchSupermemory(ctx, { orgId, key }, tag, text, options, supermemoryPatience(ctx).searchMs).catch(() => []);
  const hits = await Promise.all(tags.filter((tag) => !isPrivate(ctx.db, tag)).map(searchIn));
  return hits.flat().sort((a, b) => b.similarity - a.similarity);
}

/** Our hits and those of Supermemory that count, in turns and each once. */
export function inTurns(db: Database, orgId: string, own: MemoryRow[], outside: OutsideHit[]): Found[] {
  const { connectorsEnabled } = optionsOf(db, orgId);
  const theirs = outside.flatMap(({ id, tag, memoryId, title = 'Supermemory match', text }): Found[] => {
    if (!memoryId) return connectorsEnabled && isTeamWide(tag) && text ? [{ id, tag, title, content: text }] : [];
    const row = memoryById(db, memoryId);
    return row?.org_id === orgId && row.tag === tag && row.status === 'active' ? [foundOf(db, row)] : [];
  });
  const turns = Array.from({ length: Math.max(own.length, theirs.length) }, (_, at) => [
    own[at] && foundOf(db, own[at]),
    theirs[at],
  ]);
  return [...new Map(turns.flat().flatMap((found) => (found ? [[found.id, found]] : []))).values()];
}

const SIMILAR = { candidates: 20, least: 0.35, most: 5, excerpt: 400 };

/** The active memories that say nearly what this one says, after the one that it is to replace. */
export async function similarTo(ctx: ServerContext, reader: Reader, row: MemoryRow): Promise<SimilarMemoryHit[]> {
  const { db } = ctx;
  const { orgId } = reader;
  const textOf = ({ title, content }: Found | MemoryRow) => `${title}\n${content}`;
  const outsideTags = mayLeave(db, row) ? [...new Set<Tag>(['shared', row.tag])].filter(reader.reads) : [];
  const outside = await searchOutside(ctx, orgId, outsideTags, textOf(row));
  const index = await counted(memoryIndex(db, orgId), [textOf(row)]);
  const options = { limit: SIMILAR.candidates, threshold: 0, rerank: false };
  const own = await searchMemories(db, orgId, readableTags(db, reader), questionOf(index, textOf(row)), options);

  const isReplaced = ({ id }: Found) => id === row.supersedes_id;
  const replaced = memoryById(db, row.supersedes_id ?? '');
  if (replaced?.status === 'active' && reader.reads(replaced.tag)) own.push({ ...replaced, similarity: 0 });
  const stems = stemsOf(textOf(row));
  return inTurns(db, orgId, own, outside)
    .filter(({ id }) => id !== row.id)
    .map((found) => ({ found, similarity: likeness(stems, stemsOf(textOf(found))) }))
    .filter(({ found, similarity }) => similarity >= SIMILAR.least || isReplaced(found))
    .sort((a, b) => +isReplaced(b.found) - +isReplaced(a.found) || b.similarity - a.similarity)
    .slice(0, SIMILAR.most)
    .map(({ found, similarity }) => ({
      id: found.id,
      title: found.title,
      text: clip(found.content, SIMILAR.excerpt),
      similarity,
      memoryId: found.row?.id,
      updatedAt: found.row?.updated_at,
    }));
}
