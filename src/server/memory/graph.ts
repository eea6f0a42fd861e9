import type { MemoryGraphData, MemoryGraphEdge, MemoryGraphNode, MemoryStatus } from '../../common/memory';
import type { ServerContext } from '../core/app';
import { readAside } from '../core/read-aside';
import { IS_REPLACING, type MemoryRow } from './memory';
import { type Reader, readableTags } from './reader';
import { repoKeyIn } from './repos';
import { scopeName } from './scope-name';
import { IN_TAGS, scopeOf, type Tag } from './tags';

/** Laying them out takes the square of their number. */
const MAX_NODES = 400;

const scopeNodeId = (tag: string) => `scope:${tag}`;

type GraphRow = MemoryRow & { replaced_id: string | null };

function edgesOf(row: GraphRow): MemoryGraphEdge[] {
  const evidence = (JSON.parse(row.evidence) as string[])
    .filter((ref) => ref !== row.tag)
    .map((ref) => (ref.startsWith('memory:') ? ref.slice('memory:'.length) : scopeNodeId(ref)));
  const repo = row.repo_key && scopeOf(row.tag) !== 'repo' && scopeNodeId(`repo:${row.repo_key}`);
  const from = (rel: MemoryGraphEdge['rel']) => (to: string) => ({ from: row.id, to, rel });
  return [
    { from: scopeNodeId(row.tag), to: row.id, rel: 'in_scope' },
    ...(row.replaced_id ? [row.replaced_id] : []).map(from('supersedes')),
    ...evidence.map(from('evidence')),
    ...(repo ? [repo] : []).map(from('same_repo')),
  ];
}

/** The pinned, the most used and the newest memories around their scopes, with those that they replaced. */
export async function graphOf(
  ctx: ServerContext,
  reader: Reader,
  filter: { repo?: string; proposed?: string },
): Promise<MemoryGraphData> {
  const { db } = ctx;
  const { orgId } = reader;
  const qualifying = `org_id = @orgId AND tag ${IN_TAGS} AND (@repoKey IS NULL OR repo_key = @repoKey)
    AND (status IN ('active', @also) OR (status = 'archived' AND superseded_by_id IS NOT NULL))`;
  const params = {
    orgId,
    tags: JSON.stringify(readableTags(db, reader)),
    repoKey: filter.repo ? repoKeyIn(db, orgId, filter.repo) : null,
    also: filter.proposed === '1' ? 'proposed' : 'active',
  };
  const order = "ORDER BY status <> 'archived' DESC, pinned DESC, used_in_runs DESC, seq DESC";
  const [rows, [all]] = await Promise.all([
    readAside<GraphRow>(
      db,
      `SELECT *, iif(${IS_REPLACING}, supersedes_id) AS replaced_id FROM memories m INDEXED BY memories_by_weight
       WHERE ${qualifying} ${order} LIMIT ${MAX_NODES}`,
      params,
    ),
    readAside<{ total: number }>(db, `SELECT count(*) AS total FROM memories WHERE ${qualifying}`, params),
  ]);

  const scopes = new Map<Tag, MemoryGraphNode>();
  const shown: GraphRow[] = [];
  for (const row of rows) {
    const { tag } = row;
    if (scopes.size + shown.length + (scopes.has(tag) ? 1 : 2) > MAX_NODES) break;
    if (!scopes.has(tag)) {
      const [id, scope, label] = [scopeNodeId(tag), scopeOf(tag), scopeName(ctx, orgId, tag) ?? tag];
      scopes.set(tag, { id, kind: 'scope', scope, label, weight: 0, status: 'active', pinned: false });
    }
    scopes.get(tag)!.weight++;
    shown.push(row);
  }
  const nodes = shown.map(
    ({ id, kind, tag, title, status, pinned, used_in_runs }): MemoryGraphNode => ({
      id,
      kind,
      scope: scopeOf(tag),
      label: title,
      weight: 1 + used_in_runs,
      status: status as MemoryStatus,
      pinned: pinned === 1,
    }),
  );
  nodes.unshift(...scopes.values());
  const ids = new Set(nodes.map(({ id }) => id));
  return {
    nodes,
    edges: shown.flatMap(edgesOf).filter(({ to }) => ids.has(to)),
    total: all!.total,
  };
}
