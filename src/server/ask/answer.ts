/** The one way to an answer, for the screen, an agent's chat and the spaces. */
import type { AskMessage, AskOutcome, AskReceipt, AskStreamEvent } from '../../common/ask';
import { Failure } from '../core/failure';
import type { Tag } from '../memory/tags';
import { askModel, type ModelAnswer, modelProvider } from '../model/ask-model';
import { roomById } from '../rooms/room';
import { checkCitations } from './citations';
import type { Found, Search } from './found';
import { conversationFor, type Said } from './prompt';
import { quotedAnswer, sourcesOf } from './quotes';
import { reachOf } from './reach';
import { type Retrieved, retrieve } from './retrieve';

export interface Asking extends Search {
  pinned?: Found;
  /** The conversation so far, oldest first. */
  earlier: Said[];
  onEvent?(event: AskStreamEvent): void;
}

export interface Answer extends Omit<AskMessage, 'id' | 'threadId' | 'role' | 'createdAt' | 'feedback'> {
  receipt: AskReceipt;
  /** What stands behind each of the sources. */
  found: Found[];
}

interface Written {
  outcome: AskOutcome;
  text: string;
  by?: ModelAnswer;
}

/** Null without a key, and when the model fails before its first word, which the receipt then tells. */
async function writtenByModel(
  asking: Asking,
  retrieved: Retrieved,
  sources: Answer['sources'],
): Promise<Written | null> {
  const { ctx, reach, question, earlier, clock, signal, onEvent } = asking;
  const { orgId, personId } = reach;
  if (!modelProvider(ctx)) return null;
  const began = performance.now();
  let hasSpoken = false;
  try {
    const by = await askModel(ctx, {
      ...conversationFor(question.text, sources, { earlier, clock, note: retrieved.note }),
      countFor: { orgId, personId, surface: 'ask' },
      signal,
      onText(text) {
        hasSpoken ||= text.trim() !== '';
        if (hasSpoken) onEvent?.({ type: 'delta', text });
      },
    });
    if (!hasSpoken) throw new Failure(502, 'The model answered nothing.');
    return { outcome: 'answered', text: by.text, by };
  } catch (error) {
    if (hasSpoken || signal.aborted || !(error instanceof Failure)) throw error;
    const ms = Math.round(performance.now() - began);
    retrieved.tools.push({ name: 'answer_model', status: 'error', detail: error.message, count: 0, ms });
    return null;
  }
}

/** Fails with a sentence for people, or with the signal's reason when it is stopped. */
export async function answerQuestion(asking: Asking): Promise<Answer> {
  const { ctx, reach, pinned, onEvent } = asking;
  const began = performance.now();
  onEvent?.({ type: 'status', stage: 'searching' });
  const retrieved = await retrieve(asking, pinned);
  // Searching takes its time, in which the asker may have lost a session.
  const reachNow = reachOf(ctx.db, reach, reach.roomId);
  const isLost = (tag: Tag) => reach.reads(tag) && !reachNow.reads(tag);
  if (retrieved.found.some(({ places }) => places.some(isLost))) return answerQuestion({ ...asking, reach: reachNow });
  const { found, tools, privateRoomsExcluded } = retrieved;
  onEvent?.({ type: 'status', stage: 'reading' });
  const sources = sourcesOf(retrieved);
  onEvent?.({ type: 'sources', sources });
  onEvent?.({ type: 'status', stage: 'writing' });

  const isEmpty = found.length === 0;
  let written = isEmpty ? null : await writtenByModel(asking, retrieved, sources);
  if (!written) {
    written = { outcome: isEmpty ? 'empty' : 'fallback', text: quotedAnswer(retrieved, asking, pinned) };
    onEvent?.({ type: 'delta', text: written.text });
  }
  const { outcome, text, by } = written;

  const { content, citations } = checkCitations(text, sources.length);
  const latencyMs = Math.round(performance.now() - began);
  const onlyRoom = reach.isOnlyRoom && roomById(ctx.db, reach.roomId!);
  return {
    content,
    citations,
    sources: sources.map((source) => ({ ...source, used: citations.includes(source.n) })),
    receipt: { outcome, latencyMs, scopes: onlyRoom ? [onlyRoom.name] : [], privateRoomsExcluded, tools },
    provider: by?.provider ?? null,
    model: by?.model ?? null,
    inputTokens: by?.inputTokens ?? 0,
    outputTokens: by?.outputTokens ?? 0,
    latencyMs,
    found,
  };
}
