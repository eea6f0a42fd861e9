import { AUTO_SOURCES, type MemoryKind, type MemorySource } from '../../../common/memory';
import type { Database } from '../../core/database';
import { readAside } from '../../core/read-aside';
import { searchMemories, tellsOfUndone } from '../../memory/find';
import { type MemoryRow, memoryById, memoryIndex, SEARCHED, wordedAt, writersOf } from '../../memory/memory';
import { readableTags } from '../../memory/reader';
import { optionsOf } from '../../memory/settings';
import { IN_TAGS, type Tag } from '../../memory/tags';
import {
  askIndex,
  boundsOf,
  type Found,
  hasWords,
  isWithin,
  memoryHref,
  NO_WORDS,
  type Search,
  type StepResult,
  skipped,
  subjectWords,
  subtitleOf,
} from '../found';
import { STATES } from '../states';

/** How many are read for those of a time or a person. */
const MAX_BOUNDED = 1000;
/** Of these a person only had the work done. */
const BY_AGENTS: MemorySource[] = ['auto_run', 'issue_outcome', 'swarm_summary', 'agent_proposed', 'handoff', 'dream'];

const labelOf = (db: Database, agentId: string | null) =>
  db
    .prepare<[string], string>('SELECT label FROM seats WHERE id = ?')
    .pluck()
    .get(agentId ?? '') ?? 'An agent';

/** Whose words it holds; null stands for an agent. */
const personsOf = ({ source, author_id, editor_id }: MemoryRow): (string | null)[] => [
  ...(editor_id ? [editor_id] : []),
  BY_AGENTS.includes(source) ? null : author_id,
];

export function foundMemory(asking: Search, row: MemoryRow): Found {
  const {
    ctx: { db },
    reach,
    intent,
  } = asking;
  const { id, tag, kind, source, title, content, author_id, agent_id, author_name } = row;
  const at = wordedAt(row);
  const isByAgent = BY_AGENTS.includes(source);
  const isUndone = tellsOfUndone(db, row);
  const who = writersOf(row, isByAgent ? labelOf(db, agent_id) : author_name);
  const personIds = personsOf(row);
  const personId = personIds.find((each) => each && intent.people?.ids.includes(each)) ?? personIds.at(-1);
  return {
    kind: 'memory',
    id,
    title,
    subtitle: subtitleOf(asking, kind[0]!.toUpperCase() + kind.slice(1), who, at, isUndone && STATES.undone),
    href: memoryHref(reach.orgId, id, tag),
    at,
    score: 1,
    passages: [{ text: content, who, personId, at, isUndone }],
    isAsked: subjectWords(intent).length === 0 && !intent.pinned,
    isByAgent,
    isLearned: AUTO_SOURCES.includes(source) && source !== 'agent_proposed' && source !== 'connector',
    sort: kind === 'decision' ? 'decision decided' : kind,
    places: [tag],
    deed: { personId: author_id, did: 'stands behind the memory', what: title },
  };
}

/** What people wrote down in a time, or one of them, whatever it was about. */
export async function writtenDownIn(asking: Search, limit: number, kind?: MemoryKind): Promise<Found[]> {
  const { ctx, reach } = asking;
  const { span = { from: -Infinity, to: Infinity }, personIds } = boundsOf(asking);
  const rows = await readAside<MemoryRow>(
    ctx.db,
    `SELECT m.* FROM ${SEARCHED} WHERE m.org_id = @orgId AND m.status = 'active' AND m.tag ${IN_TAGS}
       AND m.source NOT IN (SELECT value FROM json_each(@agents)) AND ifnull(m.edited_at, m.created_at) >= @from
       AND ifnull(m.edited_at, m.created_at) < @to
       ${kind ? 'AND m.kind = @kind' : ''}
       ${personIds ? 'AND (m.author_id IN (SELECT value FROM json_each(@personIds)) OR m.editor_id IN (SELECT value FROM json_each(@personIds)))' : ''}
     ORDER BY m.seq DESC LIMIT @limit`,
    {
      orgId: reach.orgId,
      tags: JSON.stringify(readableTags(ctx.db, reach)),
      agents: JSON.stringify([...BY_AGENTS, ...AUTO_SOURCES]),
      personIds: JSON.stringify(personIds),
      kind,
      ...span,
      limit,
    },
  );
  // Reading takes its time, in which one may have been deleted.
  return rows
    .filter(({ id }) => memoryById(ctx.db, id)?.status === 'active')
    .map((row) => ({ ...foundMemory(asking, row), isAsked: true }));
}

export async function memoryStep(asking: Search): Promise<StepResult> {
  const {
    ctx: { db },
    reach,
    intent,
  } = asking;
  if (!hasWords(intent)) return skipped(NO_WORDS);
  const { orgId } = reach;
  const { question, threshold } = await askIndex(memoryIndex(db, orgId), asking);
  const options = { limit: reach.options.maxSources, threshold, rerank: optionsOf(db, orgId).rerank };
  const bounds = boundsOf(asking);
  const isBounded = Object.keys(bounds).length > 0;
  // What is kept out is only counted, in the same pass.
  const withheld = new Set(reach.withheldRooms.map((id): Tag => `room:${id}`));
  const matching = await searchMemories(db, orgId, [...readableTags(db, reach), ...withheld], question, {
    ...options,
    ...(isBounded && { limit: MAX_BOUNDED }),
    ...(withheld.size > 0 && {
      limitBy: '+m.tag IN (SELECT value FROM json_each(@withheld))',
      params: { withheld: JSON.stringify([...withheld]) },
    }),
  });
  const hits = matching.filter(
    (row) => !withheld.has(row.tag) && personsOf(row).some((id) => isWithin(bounds, wordedAt(row), id)),
  );
  const found = hits
    .slice(0, options.limit)
    .map((hit) => ({ ...foundMemory(asking, hit), score: hit.similarity, weights: question }));
  return { found, withheld: Math.min(options.limit, matching.filter(({ tag }) => withheld.has(tag)).length) };
}
