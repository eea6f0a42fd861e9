import type { MemoryFilter } from '../../common/api/memory';
import type { MemoryItem } from '../../common/memory';
import type { Database } from '../core/database';
import { type JsonList, readListAside } from '../core/read-aside';
import { hashCode } from '../core/secrets';
import { type ListEntry, TaggedList } from '../core/tagged-list';
import { isFirstWording, LISTED } from './memory';
import { type Reader, readableTags } from './reader';
import { repoKeyIn } from './repos';
import { IN_TAGS, scopeOf, type Tag } from './tags';

const codesOf = (text: string | undefined) => (text ? text.split(',') : null);

const OPENING = '{"memories":[';
const CLOSING = ']}';

/** One memory within the answer; thousands of buffers would keep the server's thread busy with freeing them. */
class Part implements ListEntry {
  constructor(
    readonly id: string,
    readonly version: string,
    private readonly body: Buffer,
    private readonly start: number,
    private readonly end: number,
  ) {}

  get json(): Buffer {
    return this.body.subarray(this.start, this.end);
  }
}

function entriesOf(body: Buffer, { ids, sizes, digests }: JsonList): ListEntry[] {
  const [lengths, versions] = [sizes.split(','), digests.split(',')];
  let end = OPENING.length - 1;
  return ids.split(',').map((id, index) => {
    const start = end + 1;
    end = start + Number(lengths[index]);
    return new Part(id, versions[index]!, body, start, end);
  });
}

/** More than a title and a preview can hold. */
const MAX_WORDS = 200;

/** Newest first. Several places in one filter mean any of them; everything else narrows it down. */
export async function listMemories(
  db: Database,
  reader: Reader,
  filter: MemoryFilter,
): Promise<TaggedList<{ memories: MemoryItem[] }>> {
  const { orgId, personId } = reader;
  const repoKey = filter.repo ? repoKeyIn(db, orgId, filter.repo) : null;
  const isRepoScope = repoKey !== null && filter.repoScope === '1';
  const places = [
    filter.room && `room:${filter.room}`,
    filter.issue && `issue:${filter.issue}`,
    filter.swarm && `swarm:${filter.swarm}`,
    filter.mine === '1' && `user:${personId}`,
    filter.shared === '1' && 'shared',
    isRepoScope && `repo:${repoKey}`,
  ].filter(Boolean) as Tag[];
  const scopes = codesOf(filter.scope);
  const tags = (places.length > 0 ? places.filter(reader.reads) : readableTags(db, reader)).filter(
    (tag) => scopes?.includes(scopeOf(tag)) ?? true,
  );
  const words = [...new Set(filter.q?.toLowerCase().match(/\S+/g))].slice(0, MAX_WORDS);
  const conditions = [
    filter.status && 'status IN (SELECT value FROM json_each(@statuses))',
    filter.kind && 'kind IN (SELECT value FROM json_each(@kinds))',
    repoKey && !isRepoScope && 'repo_key = @repoKey',
    filter.author && '@author IN (author_id, agent_id, author_name)',
    ...words.map((_, at) => `instr(folded, @word${at})`),
  ]
    .flatMap((condition) => (condition ? `AND ${condition}` : []))
    .join(' ');
  // As bytes, so that megabytes aren't decoded only to be encoded again. The first and the last memory bring the ends of
  // the answer: put around the whole, they would make SQLite copy it, which takes longer than everything else.
  const list = await readListAside(
    db,
    OPENING.length,
    `WITH chosen AS MATERIALIZED (SELECT seq FROM memories m WHERE org_id = @orgId AND tag ${IN_TAGS} AND status <> 'deleted'
         ${conditions} AND ${isFirstWording(conditions)} ORDER BY seq DESC LIMIT @limit)
       SELECT CAST(group_concat(concat(opening, listed, closing)) AS BLOB) AS body,
         group_concat(id) AS ids, group_concat(octet_length(listed)) AS sizes
       FROM (SELECT m.id, ${LISTED} AS listed,
           iif(m.seq = (SELECT max(seq) FROM chosen), '${OPENING}', '') AS opening,
           iif(m.seq = (SELECT min(seq) FROM chosen), '${CLOSING}', '') AS closing
         FROM memories m WHERE seq IN chosen ORDER BY seq DESC)`,
    {
      ...Object.fromEntries(words.map((word, at) => [`word${at}`, word])),
      orgId,
      tags: JSON.stringify(tags),
      statuses: JSON.stringify(codesOf(filter.status)),
      kinds: JSON.stringify(codesOf(filter.kind)),
      repoKey,
      author: filter.author,
      limit: filter.limit || -1,
    },
  );
  if (!list) return new TaggedList('none', () => [], Buffer.from(OPENING + CLOSING));
  const body = Buffer.from(list.body.buffer, list.body.byteOffset, list.body.byteLength);
  return new TaggedList(hashCode(list.digests), () => entriesOf(body, list), body);
}
