/** The rows of a transcript: its items, with each turn cut into its parts, since a turn may hold hours of work. */
import type { ChatMessage } from '../../../common/chat';
import type { MemoryReceipt } from '../../../common/memory';
import type { ClarifyingQuestion } from '../../../common/worker';
import { GROUP_WINDOW_MS } from '../message/slack-row';
import { answeredBy } from '../timeline/answers';
import {
  type ChatItem,
  isArdixAnswer,
  itemAgentId,
  itemKey,
  lastReplyOf,
  sameChatItem,
  sameFacts,
  type TurnChunk,
  type TurnFacts,
  turnFacts,
} from '../timeline/timeline';

export interface TranscriptRow {
  key: string;
  item: TurnChunk;
  agentId?: string;
  /** Set when the item is a part of a turn. */
  turn?: TurnFacts;
  showAvatar: boolean;
  receipt?: MemoryReceipt;
  /** Its agent is still in the run that it belongs to: more may follow what looks like the answer. */
  isUnfinished?: boolean;
  /** Those that a person's message answers. */
  questions?: ClarifyingQuestion[];
}

const senderOf = ({ senderUserId, senderName }: ChatMessage) => senderUserId || senderName;

export const personMessage = (item?: ChatItem) =>
  item?.type === 'message' && item.message.role === 'user' ? item.message : undefined;

/** Whether a person's message has to say who speaks. */
export function startsAnew(message: ChatMessage, before?: ChatMessage): boolean {
  if (!before || senderOf(message) !== senderOf(before)) return true;
  return message.ts - before.ts >= GROUP_WINDOW_MS;
}

const isNote = (item: ChatItem) =>
  item.type === 'message' && item.message.role === 'system' && !isArdixAnswer(item.message);

/** Whether an agent's work has to say whose it is. A note that came in between has no speaker. */
function isFirstOfAgent(items: ChatItem[], index: number): boolean {
  let at = index - 1;
  while (at >= 0 && isNote(items[at]!)) at--;
  const before = items[at];
  if (!before || (before.type === 'message' && before.message.role !== 'assistant')) return true;
  return itemAgentId(before) !== itemAgentId(items[index]!);
}

/** Whether the turn at `index` was only interrupted by requests for approval, and its last reply comes after them. */
function repliesAfterApproval(items: ChatItem[], index: number): boolean {
  const agentId = itemAgentId(items[index]!);
  let wasInterrupted = false;
  for (let at = index + 1; at < items.length && itemAgentId(items[at]!) === agentId; at++) {
    const item = items[at]!;
    const message = item.type === 'message' ? item.message : undefined;
    if (message?.approval?.status === 'pending') return true;
    if (message?.approval) wasInterrupted = true;
    else if (!wasInterrupted || (message && message.role !== 'assistant')) return false;
    else if (message?.content || (item.type === 'turn' && lastReplyOf(item.items))) return true;
  }
  return false;
}

/**
 * `isBusy`: the agent is at work, on what the last person's message asked for. `asked` are the questions of each card in the
 * transcript.
 */
export function transcriptRows(
  items: ChatItem[],
  receipts: Map<string, MemoryReceipt>,
  isBusy = false,
  asked: ClarifyingQuestion[][] = [],
): TranscriptRow[] {
  const lastFinished = isBusy ? items.findLastIndex((item) => personMessage(item)) : items.length;
  return items.flatMap((item, index): TranscriptRow[] => {
    const key = itemKey(item);
    const agentId = itemAgentId(item);
    const person = personMessage(item);
    const showAvatar = person ? startsAnew(person, personMessage(items[index - 1])) : isFirstOfAgent(items, index);
    const receipt = receipts.get(key);
    const isUnfinished = index > lastFinished;
    const questions = person && answeredBy(person.content, asked);
    if (item.type !== 'turn') return [{ key, item, agentId, showAvatar, receipt, isUnfinished, questions }];
    const facts = turnFacts(item.items);
    const hasNoAnswer = isUnfinished || (facts.lastReplyId && repliesAfterApproval(items, index));
    const turn = hasNoAnswer ? { ...facts, lastReplyId: undefined } : facts;
    return item.items.map((part, at) => ({
      key: itemKey(part),
      item: part,
      agentId,
      turn,
      showAvatar: showAvatar && at === 0,
      receipt: at === item.items.length - 1 ? receipt : undefined,
    }));
  });
}

/** Whether both draw the same. */
export const sameRow = (a: TranscriptRow, b: TranscriptRow): boolean =>
  a.key === b.key &&
  a.agentId === b.agentId &&
  a.showAvatar === b.showAvatar &&
  a.receipt === b.receipt &&
  a.isUnfinished === b.isUnfinished &&
  a.questions === b.questions &&
  sameChatItem(a.item, b.item) &&
  sameFacts(a.turn, b.turn);
