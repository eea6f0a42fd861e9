import type { AskFeedback } from '../../common/api/ask';
import type { Person, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { transaction } from '../core/transaction';
import { maskSecrets } from '../masking/mask-secrets';
import { addMemory, recordChange } from '../memory/changes';
import { memoryById, updateMemory } from '../memory/memory';
import { scopeIdOf, scopeOf } from '../memory/tags';
import { clip } from '../search/passages';
import { privateRoomIds } from './reach';
import { answerFor, saveFeedback } from './thread';

const MAX_TITLE = 160;

/** The proposal that a correction becomes; null where the answer cites what not everybody in the workspace may read. */
function propose(
  ctx: ServerContext,
  person: Person,
  orgId: string,
  answer: ReturnType<typeof answerFor>,
  correction: string,
): string | null {
  const { db } = ctx;
  const { citations, sources } = answer.message;
  const privates = privateRoomIds(db, orgId);
  const places = citations.flatMap((n) => answer.places[n - 1] ?? []);
  if (places.some((tag) => scopeOf(tag) === 'user' || privates.has(scopeIdOf(tag)))) return null;

  const earlier = memoryById(db, answer.memory_id ?? '');
  if (earlier && answer.correction === correction) return earlier.id;
  if (earlier?.status === 'proposed') {
    const changed = updateMemory(db, earlier, { content: correction });
    if (changed) recordChange(ctx, changed, person, 'memory.edit');
    return earlier.id;
  }
  const evidence = sources.flatMap(({ kind, id, used }) => (used && kind === 'memory' ? `memory:${id}` : []));
  const title = clip(`Correction: ${maskSecrets(answer.question)}`, MAX_TITLE);
  const memory = { orgId, title, content: correction, evidence, author: person };
  return addMemory(ctx, { ...memory, tag: 'shared', status: 'proposed', kind: 'feedback', source: 'human' }, person).id;
}

export function giveFeedback(
  ctx: ServerContext,
  person: Person,
  orgId: string,
  messageId: string,
  { rating, correction }: AskFeedback,
): { memoryId?: string } {
  const { db } = ctx;
  const answer = answerFor(db, { orgId, personId: person.id }, messageId);
  const rated = { ...answer, message: { ...answer.message, feedback: rating } };
  if (rating !== 'correction') {
    saveFeedback(db, rated);
    return {};
  }
  if (!correction) throw badInput('Write what Ardix should have said.');
  return transaction(ctx, () => {
    const masked = maskSecrets(correction);
    const memoryId = propose(ctx, person, orgId, answer, masked);
    saveFeedback(db, { ...rated, correction: masked, memory_id: memoryId });
    return memoryId ? { memoryId } : {};
  });
}
