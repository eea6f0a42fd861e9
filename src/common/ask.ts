/** Ask Ardix: conversations, answers with their sources, the workspace's settings and the log of stepping in. */

export const MAX_QUESTION_CHARS = 1000;
export const MAX_PINNED_CHARS = 4000;

/** The least and the most that each number of the settings may be. */
export const ASK_BOUNDS = {
  maxSources: [3, 18],
  retentionDays: [7, 365],
  dailyLimitOverride: [1, 10_000],
} as const;

export interface AskThread {
  id: string;
  title: string;
  /** Questions and answers together. */
  messageCount: number;
  updatedAt: number;
}

/** One numbered source of an answer of Ardix, who cites it as [n]. */
export interface AskSource {
  n: number;
  kind: string;
  id: string | null;
  title: string;
  subtitle: string;
  snippet: string;
  /** A web address, a path in the app, or nothing to open. */
  href?: string | null;
  at: number | null;
  score: number;
  used: boolean;
}

export type AskOutcome = 'answered' | 'empty' | 'fallback' | 'limited' | 'disabled' | 'error';

/** One step on the way to an answer. */
export interface AskToolStep {
  name: string;
  status: 'ok' | 'error' | 'skipped';
  detail: string;
  count: number;
  ms: number;
}

export interface AskReceipt {
  outcome: AskOutcome;
  latencyMs: number;
  /** Empty for the whole workspace. */
  scopes: string[];
  privateRoomsExcluded: number;
  tools: AskToolStep[];
}

type AskRating = 'up' | 'down' | 'correction';

export interface AskMessage {
  id: string;
  threadId: string;
  role: 'user' | 'assistant';
  /** The question as typed, or the answer as Markdown. */
  content: string;
  /** The sources' numbers, in the order in which they are first cited. */
  citations: number[];
  sources: AskSource[];
  receipt: AskReceipt | null;
  provider: string | null;
  model: string | null;
  inputTokens: number;
  outputTokens: number;
  latencyMs: number;
  createdAt: number;
  feedback: AskRating | null;
}

/** A message of this moment, before anything was searched for it or said about it. */
export const blankAskMessage = (): Omit<AskMessage, 'id' | 'threadId' | 'role' | 'content'> => ({
  citations: [],
  sources: [],
  receipt: null,
  provider: null,
  model: null,
  inputTokens: 0,
  outputTokens: 0,
  latencyMs: 0,
  createdAt: Date.now(),
  feedback: null,
});

export interface AskThreadDetail {
  thread: AskThread;
  messages: AskMessage[];
}

type AskStage = 'searching' | 'reading' | 'writing' | 'saving';

export type AskStreamEvent =
  | { type: 'meta'; userMessageId: string; threadId: string }
  | { type: 'status'; stage: AskStage }
  | { type: 'sources'; sources: AskSource[] }
  | { type: 'delta'; text: string }
  | { type: 'done'; message: AskMessage; thread: AskThread }
  | { type: 'error'; error: string };

export interface AskSettings {
  enabled: boolean;
  includeRooms: boolean;
  includePrivateRooms: boolean;
  includeIntegrations: boolean;
  maxSources: number;
  retentionDays: number;
  /** Questions a member may ask in a day; null for no limit. */
  dailyLimitOverride: number | null;
  /** Follows from the server's keys and can't be set. */
  provider: string;
}

export interface AskSettingsResponse {
  settings: AskSettings;
  canManage: boolean;
  /** The caller's questions since midnight UTC. */
  usedToday: number;
  /** What the whole workspace has asked. */
  questionsToday: number;
  modelConfigured: boolean;
  brainConfigured: boolean;
}

export interface AskAuditRow {
  id: string;
  question: string;
  userName: string;
  userId: string;
  createdAt: number;
  citationCount: number;
  latencyMs: number;
  outcome: AskOutcome;
}

export interface AskDigestItem {
  label: string;
  title: string;
  href?: string;
}

export interface AskDigest {
  /** Markdown, possibly empty. */
  summary: string;
  period?: string;
  highlights: AskDigestItem[];
  needsYou: AskDigestItem[];
}

export type AmbientReason =
  | 'empty'
  | 'trivial'
  | 'vorn'
  | 'addressed'
  | 'off_record'
  | 'rate_limited'
  | 'room_unavailable'
  | 'social'
  | 'aimed_at_person'
  | 'planning'
  | 'too_vague'
  | 'below_threshold'
  | 'team_fact'
  | 'no_source'
  | 'error';

/** Why Ardix answered a post of a space by itself, or didn't. */
export interface AmbientDecision {
  id: string;
  posted: boolean;
  /** It set out to answer. */
  reply: boolean;
  reason: AmbientReason;
  /** What went wrong, where the answer failed. */
  cause: string | null;
  /** How sure it was, from 0 to 1. */
  noul: number | null;
  createdAt: number;
  spaceId: string;
  /** Empty for a post off the record. */
  messages: { id: string; senderName: string; content: string }[];
}

/** What a message in a room asks Ardix. */
export interface QuestionToArdix {
  question: string;
  /** The block quote before it, where the composer puts a text that was handed over. */
  quote: string;
}

/** Null for a message that doesn't begin, after its quote, with `/ask` or a name of Ardix. */
export function questionToArdix(text: string): QuestionToArdix | null {
  const said = text.trimStart();
  let at = 0;
  while (said[at] === '>') {
    const end = said.indexOf('\n', at);
    if (end < 0) return null;
    at = end + 1;
  }
  const rest = said.slice(at).trimStart();
  const call = /^(?:\/ask|@(?:ardix|vorn|nuvra))(?![\w-])[:,\s]*/i.exec(rest);
  if (!call) return null;
  const quote = said.slice(0, at).replace(/(^|\n)> ?/g, '$1');
  return { question: rest.slice(call[0].length).trim(), quote: quote.trim() };
}
