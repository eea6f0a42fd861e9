import type { ChatAttachment, ChatMessage, SourceRef, SpaceMeta } from '../../../common/chat';
import { GENERAL_SPACE_ID } from '../../../common/spaces';

type Visual = NonNullable<ChatMessage['ui']>;

/** What an agent did for one post. */
export interface RunStats {
  steps: number;
  filesChanged: number;
  additions: number;
  deletions: number;
  prUrls: string[];
}

interface EntryBase {
  /** The id of the message that it shows. */
  key: string;
  ts: number;
  content: string;
  /** The post under which it stands; absent at the top level. */
  threadId?: string;
  spaceId: string;
}

export interface HumanEntry extends EntryBase, Pick<SpaceMeta, 'handoff' | 'mentionUserIds' | 'offRecord'> {
  kind: 'human';
  senderName: string;
  senderColor?: string;
  senderUserId?: string;
  /** The agents that it went to. */
  agentIds: string[];
  attachments?: ChatAttachment[];
}

export interface AgentEntry extends EntryBase {
  kind: 'agent';
  /** "ardix" for the memory assistant. */
  agentId: string;
  modelId?: string;
  error?: boolean;
  ui?: Visual[];
  /** The messages that carry more than words and visuals, or wait for a yes. */
  cards?: ChatMessage[];
  sources?: SourceRef[];
  rule?: SpaceMeta['rule'];
  /** The memory assistant answered without being asked. */
  ambient?: boolean;
  stats: RunStats;
  /** The calls that changed a file. */
  edits?: ChatMessage[];
}

/** One post in a space. */
export type SpaceEntry = HumanEntry | AgentEntry;

export interface SpaceTimeline {
  /** The posts at the top level, oldest first. */
  main: SpaceEntry[];
  /** The replies by the key of their post, oldest first. */
  threads: Map<string, SpaceEntry[]>;
  /** The thread for which an agent is at work; none for the top level. */
  activeThreadByAgent: Map<string, string | undefined>;
  /** Replies that will be posts once the beginning of their turn is loaded. */
  cutResults: ChatMessage[];
}

/** An agent's work since it was last written to, while a timeline is put together. */
export interface SpaceTurn {
  calls: ChatMessage[];
  ui: Visual[];
  cards: ChatMessage[];
  threadId?: string;
  /** It began with a post in a space. */
  visibleInSpace: boolean;
  spaceId: string;
  /** Its beginning lies before the loaded messages. */
  isCut?: boolean;
  /** The reply that the post will show. */
  last?: ChatMessage;
}

export const newTurn = (threadId?: string, visibleInSpace = false, spaceId = GENERAL_SPACE_ID): SpaceTurn => ({
  calls: [],
  ui: [],
  cards: [],
  threadId,
  visibleInSpace,
  spaceId,
});

/** Posts with the same key and little time between them stand under one name. */
export const senderKey = (entry: SpaceEntry): string =>
  entry.kind === 'agent' ? `agent:${entry.agentId}` : `human:${entry.senderUserId || entry.senderName}`;

export const ARDIX_ID = 'ardix';
export const isArdixId = (id: string): boolean => id === ARDIX_ID || id === 'vorn';
export const isArdixPost = ({ agentId }: AgentEntry): boolean => isArdixId(agentId);

export interface ThreadSummary {
  count: number;
  lastTs: number;
  /** The last reply of everybody who replied, the latest first. */
  repliers: SpaceEntry[];
}

export function summarizeThread(replies: readonly SpaceEntry[] = []): ThreadSummary | undefined {
  const last = replies.at(-1);
  if (!last) return undefined;
  const repliers = new Map<string, SpaceEntry>();
  for (const reply of replies.toReversed()) {
    if (!repliers.has(senderKey(reply))) repliers.set(senderKey(reply), reply);
  }
  return { count: replies.length, lastTs: last.ts, repliers: [...repliers.values()] };
}

/** The pull requests on GitHub that a text names. */
export const PR_URL_RE = /https:\/\/github\.com\/[\w.-]+\/[\w.-]+\/pull\/\d+/g;

export const prNumber = (url: string): string => /\/pull\/(\d+)/.exec(url)?.[1] ?? '';

const SPACE_PREVIEW_CHARS = 200;

/** The beginning of a long text, cut between words where that costs little. */
export function truncatePreview(text: string, limit = SPACE_PREVIEW_CHARS): { text: string; truncated: boolean } {
  if (text.length <= limit) return { text, truncated: false };
  const start = text.slice(0, limit);
  const blank = start.lastIndexOf(' ');
  return { text: `${(blank > limit * 0.7 ? start.slice(0, blank) : start).trimEnd()}…`, truncated: true };
}
