import type { AskRequest } from '../../../../common/api/ask';
import {
  type AskDigest,
  type AskMessage,
  type AskSettings,
  type AskSettingsResponse,
  type AskSource,
  type AskThread,
  blankAskMessage,
} from '../../../../common/ask';
import type { ArdixContext } from '../../../chat/ardix/ardix-context';
import { localTimeZone } from '../../../lib/time-zone';

/** The answer that is being streamed. */
export interface LiveAnswer {
  stage: string;
  text: string;
  sources: AskSource[];
}

export interface AskState {
  /** What the server gave no answer to, to be asked again. */
  unanswered: (() => void)[];
  /** Until the settings, the conversations and the digest have come or failed. */
  loading: boolean;
  settings: AskSettingsResponse | null;
  threads: AskThread[];
  digest: AskDigest | null;
  /** The open conversation. A new one has an id only with its first answer. */
  threadId: string | null;
  /** Its messages are on their way. */
  opening: boolean;
  messages: AskMessage[];
  live: LiveAnswer | null;
  /** How often the person has chosen a conversation, after which the composer takes the focus. */
  choices: number;
  error: string;
  notice: string;
}

export const FIRST_STATE: AskState = {
  unanswered: [],
  loading: true,
  settings: null,
  threads: [],
  digest: null,
  threadId: null,
  opening: false,
  messages: [],
  live: null,
  choices: 0,
  error: '',
  notice: '',
};

export const dailyLimit = ({ dailyLimitOverride: limit }: AskSettings): number | null =>
  limit !== null && Number.isFinite(limit) && limit > 0 ? limit : null;

/** Null without a daily limit. */
export function questionsLeft(response: AskSettingsResponse | null): number | null {
  const limit = response && dailyLimit(response.settings);
  return limit && Math.max(0, limit - response.usedToday);
}

/** The newest first, and this one ahead of others of the same time. */
export const withThread = (threads: AskThread[], thread: AskThread): AskThread[] =>
  [thread, ...threads.filter(({ id }) => id !== thread.id)].sort((a, b) => b.updatedAt - a.updatedAt);

/** A question as it is shown until the server has stored it. */
export const tempMessage = (question: string, threadId: string | null): AskMessage => ({
  id: `temp-${Date.now()}-${Math.random().toString(36).slice(2, 6)}`,
  threadId: threadId ?? 'pending',
  role: 'user',
  content: question,
  ...blankAskMessage(),
});

export function askRequestFor(question: string, threadId: string | null, context: ArdixContext | null): AskRequest {
  const { roomId = null, issueId = null } = context ?? {};
  return {
    question,
    threadId,
    source: roomId ? 'room' : issueId ? 'issue' : 'page',
    roomId,
    issueId,
    timeZone: localTimeZone(),
    pinned: context && {
      kind: context.kind,
      title: context.title,
      snippet: context.snippet,
      href: context.href ?? null,
    },
  };
}
