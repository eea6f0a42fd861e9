import type { AskToolStep } from '../../common/ask';
import type { ServerContext } from '../core/app';
import type { Tag } from '../memory/tags';
import { heldWeight, type Question, questionOf } from '../search/question';
import { counted, type SearchIndex } from '../search/search-index';
import { byStem } from '../search/stems';
import { dayOf } from '../search/words';
import type { Asked } from './asked';
import { type Intent, isOfDeciding } from './intent';
import type { Names } from './names';
import type { Reach } from './reach';
import { type Clock, type Span, timeNamedIn } from './time-span';

/** The words by which a text's sentences are weighed. */
export type Weights = Pick<Question, 'terms' | 'fullWeight'>;

/** What one author said at one time. */
export interface Passage {
  text: string;
  who?: string | null;
  messageId?: string;
  /** Absent for an agent's words. */
  personId?: string | null;
  at?: number;
  onlyAsks?: boolean;
  /** A person wrote it to an agent, whose reply tells more. */
  isRequest?: boolean;
  /** What it speaks of was taken back since. */
  isUndone?: boolean;
}

/** Something that may become a source. */
export interface Found {
  kind: 'memory' | 'event' | 'person' | 'integration' | 'room' | 'issue' | 'selection';
  id: string | null;
  title: string;
  subtitle: string;
  href: string | null;
  at: number | null;
  /** From 0 to 1. */
  score: number;
  /** Several where messages stand together. */
  passages: Passage[];
  weights?: Weights;
  /** An answer without a model lists it under this line, and doesn't quote it. */
  heading?: string;
  /** Where one source stands for several of a list. */
  together?: Found[];
  /** An agent said it, or it was noted of what agents did. */
  isByAgent?: boolean;
  /** It is what was asked for, whatever its words. */
  isAsked?: boolean;
  /** Its title has much that the question doesn't speak of, so it may be about something else. */
  isLoose?: boolean;
  /** It was noted of something that may be found itself. */
  isLearned?: boolean;
  /** Of a memory what it is, such as a decision or a goal, which its words needn't say. */
  sort?: string;
  /** The scopes that it comes from, which say who may read it. */
  places: Tag[];
  /** The person behind it, and what they did: "filed the issue", and its title. */
  deed?: { personId: string | null; did: string; what: string };
}

export interface Search {
  ctx: ServerContext;
  reach: Reach;
  intent: Intent;
  signal: AbortSignal;
  /** What the question speaks of. The retrieval adds it. */
  asked?: Asked;
  clock: Clock;
  names?: Names;
  /** The answer just before. */
  answered?: string;
  /** Any of the words is enough, since the hits are weighed afterwards. */
  isWide?: boolean;
  /** The post that Ardix thinks of answering unasked. */
  judgedPostId?: string;
  /** Nothing of the question goes to a connected tool. */
  isOffRecord?: boolean;
}

export interface StepResult extends Partial<Pick<AskToolStep, 'status' | 'detail'>> {
  found: Found[];
  /** What an answer says first, where the step itself has one. */
  note?: string;
  /** Hits in private rooms that the settings keep out. */
  withheld?: number;
}

export const skipped = (detail: string): StepResult => ({ found: [], status: 'skipped', detail });

export const ONLY_THIS_ROOM = 'A guest is in this session';
export const NO_WORDS = 'No words to search for';

/** Hits count from this similarity, and only when the best of them reaches the second. */
export const MIN_SCORE = 0.25;
export const MIN_BEST_SCORE = 0.35;

const PINNED_WORDS = 8;

export const subjectWords = ({ words }: Intent): string[] => [...new Set(words)].filter((word) => !isOfDeciding(word));

export const hasWords = ({ words, pinned }: Intent) => words.length > 0 || pinned !== undefined;

/** By whom and when something must have been said to answer the question. */
export interface Bounds {
  span?: Span;
  personIds?: string[];
}

export function boundsOf({ intent, clock }: Pick<Search, 'intent' | 'clock'>): Bounds {
  const { time, isPast, people, pinned } = intent;
  const span = time && !pinned && (isPast || subjectWords(intent).length === 0) ? timeNamedIn(time, clock) : undefined;
  return { ...(span && { span }), ...(people?.isDoer && { personIds: people.ids }) };
}

export const isWithin = ({ span, personIds }: Bounds, at: number, personId: string | null): boolean =>
  (!span || (at >= span.from && at < span.to)) && (!personIds || personIds.includes(personId ?? ''));

/** Of the subject's weight, the most that "decide" may have: chat seldom holds it, and would be lost for that. */
const DECIDING_SHARE = 0.75;

/** Of the question's weight, what the words of its background have together. */
const BACKGROUND_SHARE = 0.1;

/** All that a question's words are weighed for. */
export const wordsIn = ({ words, background = [], pinned = '' }: Intent): string[] => [
  words.join(' '),
  background.join(' '),
  pinned,
];

/** The question as one index weighs it, and the similarity from which a text counts there. */
export async function askIndex(
  uncounted: SearchIndex,
  { intent, isWide, asked }: Pick<Search, 'intent' | 'isWide' | 'asked'>,
): Promise<{ question: Question; threshold: number }> {
  const known = asked?.indexes.find(({ table }) => table === uncounted.table);
  const index = await counted(known ?? uncounted, wordsIn(intent));
  if (isWide) return { question: questionOf(index, intent.words.join(' ')), threshold: 0 };
  const { question, threshold } = weighOwnWords(index, intent);
  if (!intent.background?.length || question.terms.length === 0) return { question, threshold };
  const { terms } = questionOf(index, intent.background.join(' '));
  const weight = (BACKGROUND_SHARE * question.fullWeight) / terms.length;
  question.terms.push(...terms.map((term) => ({ ...term, weight })));
  // Nor may they make a hit together with "decide".
  return {
    question,
    threshold: intent.words.some(isOfDeciding) ? Math.min(1, threshold + BACKGROUND_SHARE) : threshold,
  };
}

function weighOwnWords(index: SearchIndex, intent: Intent): { question: Question; threshold: number } {
  const rarest = intent.pinned ? questionOf(index, intent.pinned).terms.slice(0, PINNED_WORDS) : [];
  const words = [...intent.words, ...rarest.map(({ word }) => word)];
  const question = questionOf(index, words.join(' '));
  const subject = words.filter((word) => !isOfDeciding(word));
  if (subject.length === 0 || subject.length === words.length) return { question, threshold: MIN_SCORE };

  const ofSubject = questionOf(index, subject.join(' ')).fullWeight;
  const most = DECIDING_SHARE * ofSubject;
  const deciding = question.terms.filter(({ word }) => isOfDeciding(word));
  for (const term of deciding) term.weight = Math.min(term.weight, most);
  question.fullWeight = Math.min(question.fullWeight, ofSubject + most);
  const byDecidingAlone = deciding.reduce((sum, { weight }) => sum + weight / question.fullWeight, 0);
  return { question, threshold: Math.min(1, Math.max(MIN_SCORE, byDecidingAlone + 1e-6)) };
}

const MIN_PREFIX = 4;

/** For texts that stand in no index: every word weighs the same, and a longer one counts as a word's beginning too. */
export function evenWeights(words: string[]): Weights {
  const terms = [...byStem(words)].map(([stem, word]) => ({
    word,
    stem,
    phrase: stem.length >= MIN_PREFIX ? `"${word}"*` : `"${word}"`,
    weight: 1,
  }));
  return { terms, fullWeight: Math.min(3, terms.length) };
}

export const similarityOf = (weights: Weights, text: string): number =>
  weights.fullWeight && Math.min(1, heldWeight(weights, text) / weights.fullWeight);

/** Such as "Decision · Owner · 8 May 2027". */
export const subtitleOf = (
  { clock }: Pick<Search, 'clock'>,
  ...parts: (string | number | false | null | undefined)[]
): string => parts.flatMap((part) => (typeof part === 'number' ? dayOf(part, clock.zone) : part || [])).join(' · ');

export const memoryHref = (orgId: string, id: string, tag: Tag) =>
  `/knowledge?org=${encodeURIComponent(orgId)}&memory=${id}${tag.startsWith('user:') ? '&tab=mine' : ''}`;

export const isWebAddress = (href: unknown): href is string =>
  typeof href === 'string' && /^https?:\/\//i.test(href) && URL.canParse(href);

/** For a statement whose `@rooms` is a JSON list. */
export const IN_ROOMS = 'IN (SELECT value FROM json_each(@rooms))';
