import { searchMemories } from '../../memory/find';
import { memoryIndex, SEARCHED } from '../../memory/memory';
import { readableTags } from '../../memory/reader';
import { optionsOf } from '../../memory/settings';
import { IN_TAGS, type Tag } from '../../memory/tags';
import { search } from '../../search/search';
import {
  askIndex,
  type Found,
  hasWords,
  memoryHref,
  NO_WORDS,
  type Search,
  type StepResult,
  skipped,
  spanOfDecisions,
  subtitleOf,
} from '../found';

/** How many are read for those of a span. */
const MAX_DECISIONS = 1000;

export function memoryStep({ ctx: { db }, reach, intent }: Search): StepResult {
  if (!hasWords(intent)) return skipped(NO_WORDS);
  const { orgId } = reach;
  const { question, threshold } = askIndex(memoryIndex(db, orgId), intent);
  const options = { limit: reach.options.maxSources, threshold, rerank: optionsOf(db, orgId).rerank };
  const span = spanOfDecisions(intent);
  const hits = searchMemories(
    db,
    orgId,
    readableTags(db, reach),
    question,
    span ? { ...options, limit: MAX_DECISIONS } : options,
  ).filter(({ created_at: at }) => !span || (at >= span.from && at < span.to));
  const found = hits.slice(0, options.limit).map(
    ({ id, tag, kind, title, content, author_id, author_name, created_at: at, similarity }): Found => ({
      kind: 'memory',
      id,
      title,
      subtitle: subtitleOf(kind[0]!.toUpperCase() + kind.slice(1), author_name, at),
      href: memoryHref(orgId, id, tag),
      at,
      score: similarity,
      passages: [{ text: content, who: author_name, at }],
      weights: question,
      places: [tag],
      deed: { personId: author_id, did: 'stands behind the memory', what: title },
    }),
  );
  const tags = reach.withheldRooms.map((id): Tag => `room:${id}`);
  if (tags.length === 0) return { found };
  const withheld = search(question, {
    ...options,
    rerank: false,
    rows: SEARCHED,
    where: `m.org_id = @orgId AND m.status = 'active' AND m.tag ${IN_TAGS}`,
    params: { orgId, tags: JSON.stringify(tags) },
  });
  return { found, withheld: withheld.length };
}
