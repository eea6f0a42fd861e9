/** The one way to an answer, for the screen, an agent's chat and the spaces. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AskMessage, AskOutcome, AskReceipt, AskStreamEvent } from '../../common/ask';
import { ARDIX_NAME } from '../../common/spaces';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { recordUsage } from '../keys/usage';
import type { Tag } from '../memory/tags';
import { askModel, type ModelAnswer, modelProvider } from '../model/ask-model';
import { roomById } from '../rooms/room';
import { checkCitations } from './citations';
import type { Found, Search } from './found';
import type { Intent } from './intent';
import { conversationFor, type Said } from './prompt';
import { quotedAnswer } from './quotes';
import { type Reach, reachOf } from './reach';
import { type Retrieved, retrieve, sourcesOf } from './retrieve';
import { NOTHING_WAITS } from './steps/needs-you';

export interface Asking extends Search {
  question: string;
  pinned?: Found;
  /** The conversation so far, oldest first. */
  earlier: Said[];
  /** Less than this is as good as nothing. */
  leastScore?: number;
  onEvent?(event: AskStreamEvent): void;
}

export interface Answer extends Omit<AskMessage, 'id' | 'threadId' | 'role' | 'createdAt' | 'feedback'> {
  receipt: AskReceipt;
  /** Not a guess that says that it is one. */
  isSure: boolean;
  /** What stands behind each of the sources. */
  found: Found[];
}

interface Written {
  outcome: AskOutcome;
  text: string;
  isSure: boolean;
  by?: ModelAnswer;
}

const nothingFound = ({ note }: Retrieved, { asksNeeds }: Intent): string =>
  note ?? (asksNeeds ? NOTHING_WAITS : 'I found nothing about that in what the team has recorded.');

function scopesOf({ db }: ServerContext, { roomId, isOnlyRoom }: Reach): string[] {
  const name = roomId && roomById(db, roomId)?.name;
  return isOnlyRoom && name ? [name] : [];
}

/** Null without a key, and when the model fails before its first word, which the receipt then tells. */
async function writtenByModel(
  asking: Asking,
  retrieved: Retrieved,
  sources: Answer['sources'],
): Promise<Written | null> {
  const { ctx, reach, question, earlier, clock, signal, onEvent } = asking;
  if (!modelProvider(ctx)) return null;
  const began = performance.now();
  let hasSpoken = false;
  try {
    const by = await askModel(ctx, {
      ...conversationFor(question, sources, { earlier, clock, note: retrieved.note }),
      signal,
      onText(text) {
        hasSpoken ||= text.trim() !== '';
        if (hasSpoken) onEvent?.({ type: 'delta', text });
      },
    });
    const { orgId, personId } = reach;
    const { provider: backend, model: modelId, inputTokens, outputTokens } = by;
    recordUsage(ctx.db, { orgId, personId, modelId, backend, surface: 'ask', inputTokens, outputTokens, costCents: 0 });
    if (!hasSpoken) throw new Failure(502, 'The model answered nothing.');
    return { outcome: 'answered', text: by.text, isSure: true, by };
  } catch (error) {
    if (hasSpoken || signal.aborted || !(error instanceof Failure)) throw error;
    const ms = Math.round(performance.now() - began);
    retrieved.tools.push({ name: 'answer_model', status: 'error', detail: error.message, count: 0, ms });
    return null;
  }
}

/** Fails with a sentence for people, or with the signal's reason when it is stopped. */
export async function answerQuestion(asking: Asking): Promise<Answer> {
  const { ctx, reach, intent, clock, leastScore = 0, onEvent } = asking;
  const began = performance.now();
  onEvent?.({ type: 'status', stage: 'searching' });
  const answered = intent.carried && asking.earlier.findLast(({ who }) => who === ARDIX_NAME)?.text;
  const retrieved = await retrieve({ ...asking, answered }, asking.question, asking.pinned);
  // Searching takes its time, in which the asker may have lost a session.
  const reachNow = reachOf(ctx.db, reach, reach.roomId);
  const isLost = (tag: Tag) => reach.reads(tag) && !reachNow.reads(tag);
  if (retrieved.found.some(({ places }) => places.some(isLost))) return answerQuestion({ ...asking, reach: reachNow });
  // Weighing and quoting take their time, so others get a turn in between.
  await nextTurn();
  const { found, tools, privateRoomsExcluded } = retrieved;
  onEvent?.({ type: 'status', stage: 'reading' });
  const sources = sourcesOf(retrieved);
  onEvent?.({ type: 'sources', sources });
  onEvent?.({ type: 'status', stage: 'writing' });

  function atOnce(outcome: AskOutcome, text: string, isSure = true): Written {
    onEvent?.({ type: 'delta', text });
    return { outcome, text, isSure };
  }
  function inQuotes(): Written {
    const quoted = quotedAnswer(retrieved, intent, clock);
    return quoted ? atOnce('fallback', quoted.text, quoted.isSure) : atOnce('empty', nothingFound(retrieved, intent));
  }
  const { outcome, text, isSure, by } = found.some(({ score }) => score >= leastScore)
    ? ((await writtenByModel(asking, retrieved, sources)) ?? inQuotes())
    : atOnce('empty', nothingFound(retrieved, intent));

  const { content, citations } = checkCitations(text, sources.length);
  const latencyMs = Math.round(performance.now() - began);
  return {
    content,
    citations,
    sources: sources.map((source) => ({ ...source, used: citations.includes(source.n) })),
    receipt: { outcome, latencyMs, scopes: scopesOf(ctx, reach), privateRoomsExcluded, tools },
    provider: by?.provider ?? null,
    model: by?.model ?? null,
    inputTokens: by?.inputTokens ?? 0,
    outputTokens: by?.outputTokens ?? 0,
    latencyMs,
    isSure,
    found,
  };
}
