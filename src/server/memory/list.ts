import { createHash } from 'node:crypto';
import type { MemoryFilter } from '../../common/api/memory';
import type { MemoryItem } from '../../common/memory';
import type { Database } from '../core/database';
import { readAside } from '../core/read-aside';
import { type ListEntry, TaggedList } from '../core/tagged-list';
import { LISTED } from './memory';
import { type Reader, readableTags } from './reader';
import { repoKeyIn } from './repos';
import { IN_TAGS, scopeOf, type Tag } from './tags';

const codesOf = (text: string | undefined) => (text ? text.split(',') : null);

const OPENING = '{"memories":[';
/** Can't stand inside a JSON string, where its second quote would be escaped. */
const BETWEEN = Buffer.from('},{"id":');

const digestOf = (bytes: Buffer) => createHash('sha1').update(bytes).digest('base64url');

function entriesOf(body: Buffer): ListEntry[] {
  const entries: ListEntry[] = [];
  const end = body.length - 2;
  for (let at = OPENING.length; at < end; ) {
    const next = body.indexOf(BETWEEN, at);
    const json = body.subarray(at, next < 0 ? end : next + 1);
    entries.push({
      id: json.toString('latin1', '{"id":"'.length, json.indexOf('"', '{"id":"'.length)),
      version: digestOf(json),
      json,
    });
    at = next < 0 ? end : next + 2;
  }
  return entries;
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
    ...words.map(() => 'instr(folded, ?)'),
  ].flatMap((condition) => (condition ? `AND ${condition}` : []));
  // As bytes, so that megabytes aren't decoded only to be encoded again.
  const [row] = await readAside<{ body: Uint8Array<ArrayBuffer> }>(
    db,
    `SELECT CAST('{"memories":[' || ifnull(group_concat(listed), '') || ']}' AS BLOB) AS body FROM (
         SELECT ${LISTED} AS listed FROM memories m WHERE seq IN (
           SELECT seq FROM memories WHERE org_id = @orgId AND tag ${IN_TAGS} AND status <> 'deleted'
             ${conditions.join(' ')} ORDER BY seq DESC LIMIT @limit)
         ORDER BY seq DESC)`,
    ...words,
    {
      orgId,
      tags: JSON.stringify(tags),
      statuses: JSON.stringify(codesOf(filter.status)),
      kinds: JSON.stringify(codesOf(filter.kind)),
      repoKey,
      author: filter.author,
      limit: filter.limit || -1,
    },
  );
  const body = Buffer.from(row!.body.buffer, row!.body.byteOffset, row!.body.byteLength);
  return new TaggedList(digestOf(body), () => entriesOf(body), [OPENING, ']}']);
}
