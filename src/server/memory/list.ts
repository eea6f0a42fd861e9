import type { MemoryFilter } from '../../common/api/memory';
import type { MemoryItem } from '../../common/memory';
import type { Database } from '../core/database';
import { hashCode } from '../core/secrets';
import { TaggedJson } from '../core/tagged-json';
import { LISTED } from './memory';
import { type Reader, readableTags } from './reader';
import { repoKeyIn } from './repos';
import { IN_TAGS, scopeOf, type Tag } from './tags';

const codesOf = (text: string | undefined) => (text ? text.split(',') : null);
const isAmong = (column: string, list: string) =>
  `(@${list} = 'null' OR ${column} IN (SELECT value FROM json_each(@${list})))`;

/** Newest first. Several places in one filter mean any of them; everything else narrows it down. */
export function listMemories(
  db: Database,
  reader: Reader,
  filter: MemoryFilter,
): TaggedJson<{ memories: MemoryItem[] }> {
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
  const rows = db
    .prepare<unknown[], string>(
      `SELECT ${LISTED} FROM memories m WHERE seq IN (
         SELECT seq FROM memories WHERE org_id = @orgId AND tag ${IN_TAGS} AND status <> 'deleted'
           AND ${isAmong('status', 'statuses')} AND ${isAmong('kind', 'kinds')}
           AND (@repoKey IS NULL OR repo_key = @repoKey)
           AND (@author IS NULL OR @author IN (author_id, agent_id, author_name))
           AND (@words = '[]' OR NOT EXISTS (SELECT 1 FROM json_each(@words) WHERE instr(folded, value) = 0))
         ORDER BY seq DESC LIMIT @limit)
       ORDER BY seq DESC`,
    )
    .pluck()
    .all({
      orgId,
      tags: JSON.stringify(tags),
      statuses: JSON.stringify(codesOf(filter.status)),
      kinds: JSON.stringify(codesOf(filter.kind)),
      repoKey: isRepoScope ? null : repoKey,
      author: filter.author || null,
      words: JSON.stringify([...new Set(filter.q?.toLowerCase().match(/\S+/g))]),
      limit: filter.limit || -1,
    });
  const body = `{"memories":[${rows.join(',')}]}`;
  return new TaggedJson(hashCode(body), () => Buffer.from(body));
}
