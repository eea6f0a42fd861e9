import { textHeight } from '../../chat/list/row-text';
import { cardsHeight, cardWords } from '../../chat/message/message-cards';
import { GROUP_WINDOW_MS } from '../../chat/message/slack-row';
import { plainText } from '../../content/markdown/plain-words';
import { dayKey } from './feed-time';
import { type SpaceEntry, type SpaceTimeline, senderKey } from './space-entry';
import { isMine } from './unread';

/** A post with what stands above and below it in its list. */
export interface PostRow {
  key: string;
  entry: SpaceEntry;
  replies?: SpaceEntry[];
  inThread: boolean;
  isNewDay: boolean;
  isFirstUnread: boolean;
  /** It goes on under the header of the post before. */
  continued: boolean;
}

interface Options {
  inThread?: boolean;
  threads?: SpaceTimeline['threads'];
  dividerTs?: number;
  myUserId?: string;
}

export function postRows(
  entries: readonly SpaceEntry[],
  { inThread = false, threads, dividerTs, myUserId }: Options,
): PostRow[] {
  const firstUnread =
    dividerTs === undefined ? undefined : entries.find((entry) => entry.ts > dividerTs && !isMine(entry, myUserId));
  return entries.map((entry, at) => {
    const before = entries[at - 1];
    const isNewDay = !inThread && (!before || dayKey(before.ts) !== dayKey(entry.ts));
    const isFirstUnread = entry === firstUnread;
    const follows =
      before !== undefined && senderKey(before) === senderKey(entry) && entry.ts - before.ts < GROUP_WINDOW_MS;
    const continued = follows && !isNewDay && !isFirstUnread;
    return { key: entry.key, entry, replies: threads?.get(entry.key), inThread, isNewDay, isFirstUnread, continued };
  });
}

/** What carries the cards of a post. */
const carriersOf = (entry: SpaceEntry) =>
  entry.kind === 'human' ? [entry] : [...(entry.ui ?? []).map((ui) => ({ content: '', ui })), ...(entry.cards ?? [])];

/** Of a folded reply with its "Read more". */
const FOLDED_HEIGHT = 140;

/** About how high a row will be, in pixels. */
export function postHeight({ entry, replies, inThread, isNewDay, continued }: PostRow): number {
  const isAgent = entry.kind === 'agent';
  const text = isAgent && !inThread ? Math.min(FOLDED_HEIGHT, textHeight(entry.content)) : textHeight(entry.content);
  const hasChips = isAgent ? entry.stats.filesChanged > 0 : entry.agentIds.length > 0;
  const cards = carriersOf(entry).reduce((sum, carrier) => sum + cardsHeight(carrier), 0);
  return (continued ? 4 : 40) + text + cards + (hasChips ? 30 : 0) + (replies ? 32 : 0) + (isNewDay ? 36 : 0);
}

export const postText = ({ entry }: PostRow): string =>
  [plainText(entry.content), ...carriersOf(entry).flatMap(cardWords)].join('\n');
