import type { KnowledgeOverview, MemoryKind } from '../../common/memory';
import type { ServerContext } from '../core/app';
import { isFirstWording } from './memory';
import { isTeamWide, type Reader } from './reader';
import { listReceipts } from './receipt';
import { repoAddress } from './repos';
import { settingsOf } from './settings';
import { scopeOf, type Tag } from './tags';
import { usageOf } from './usage';

const RECENT_RECEIPTS = 10;

export function overviewOf(ctx: ServerContext, reader: Reader): KnowledgeOverview {
  const { db } = ctx;
  const { orgId } = reader;
  const groups = db
    .prepare<{ orgId: string }, { tag: Tag; status: string; kind: MemoryKind; repo_key: string | null; count: number }>(
      `SELECT tag, status, kind, repo_key, count(*) AS count FROM memories m
       WHERE org_id = @orgId AND ${isFirstWording()}
       GROUP BY 1, 2, 3, 4`,
    )
    .all({ orgId });
  const counts: KnowledgeOverview['counts'] = { active: 0, proposed: 0, byScope: {}, byKind: {} };
  const repos = new Map<string, number>();
  for (const { tag, status, kind, repo_key: repoKey, count } of groups.filter(({ tag }) => reader.reads(tag))) {
    if (status === 'proposed') counts.proposed += count;
    if (status !== 'active') continue;
    counts.active += count;
    counts.byScope[scopeOf(tag)] = (counts.byScope[scopeOf(tag)] ?? 0) + count;
    counts.byKind[kind] = (counts.byKind[kind] ?? 0) + count;
    if (repoKey && isTeamWide(tag)) repos.set(repoKey, (repos.get(repoKey) ?? 0) + count);
  }
  return {
    counts,
    usage: usageOf(db, orgId),
    settings: settingsOf(ctx, orgId),
    repos: [...repos]
      .sort(([, a], [, b]) => b - a)
      .map(([repoKey, count]) => {
        const address = repoAddress(db, orgId, repoKey);
        return { repoKey, repoUrl: address && `https://${address}`, count };
      }),
    recentReceipts: listReceipts(db, reader, { limit: RECENT_RECEIPTS }),
  };
}
