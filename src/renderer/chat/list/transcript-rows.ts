/** The rows of a transcript: its items, with each turn cut into its parts, since a turn may hold hours of work. */
import type { ChatMessage } from '../../../common/chat';
import type { MemoryReceipt } from '../../../common/memory';
import type { ClarifyingQuestion } from '../../../common/worker';
import { isEqual } from '../../lib/keep-unchanged';
import { GROUP_WINDOW_MS } from '../message/slack-row';
import { answeredBy } from '../timeline/answers';
import {
  type ChatItem,
  INNER_PART,
  isArdixAnswer,
  itemAgentId,
  itemKey,
  lastReplyOf,
  sameChatItem,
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
  /** What a person's message answers. */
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

const innerRow = (item: TurnChunk): TranscriptRow => ({
  key: itemKey(item),
  item,
  agentId: itemAgentId(item),
  turn: INNER_PART,
  showAvatar: false,
});

/** The rows of a turn's parts, for what their turns show of them to be added. */
export const innerRows = (parts: readonly TurnChunk[]): TranscriptRow[] => parts.map(innerRow);

const partsOf = (items: ChatItem[]) => items.flatMap((item) => (item.type === 'turn' ? item.items : item));

/**
 * `isBusy`: the agent is at work, on what the last person's message asked for. `asked` are the questions of each card in the
 * transcript.
 */
export function transcriptRows(
  items: ChatItem[],
  receipts: Map<string, MemoryReceipt>,
  isBusy = false,
  asked: ClarifyingQuestion[][] = [],
  inner = innerRows(partsOf(items)),
): TranscriptRow[] {
  const lastFinished = isBusy ? items.findLastIndex((item) => personMessage(item)) : items.length;
  const rows = [...inner];
  let next = 0;
  for (const [index, item] of items.entries()) {
    const first = next;
    const key = itemKey(item);
    const agentId = itemAgentId(item);
    const person = personMessage(item);
    const showAvatar = person ? startsAnew(person, personMessage(items[index - 1])) : isFirstOfAgent(items, index);
    const receipt = receipts.get(key);
    const isUnfinished = index > lastFinished;
    if (item.type !== 'turn') {
      const questions = person && answeredBy(person.content, asked);
      rows[next++] = { key, item, agentId, showAvatar, receipt, isUnfinished, questions };
      continue;
    }
    next += item.items.length;
    const last = next - 1;
    const { startTs, modelId, lastReplyId, ...end } = turnFacts(item.items);
    const hasAnswer = lastReplyId && !isUnfinished && !repliesAfterApproval(items, index);
    const reply = hasAnswer ? first + item.items.findLastIndex((part) => itemKey(part) === lastReplyId) : last;
    for (const at of new Set([first, reply, last])) {
      rows[at] = {
        ...rows[at]!,
        agentId,
        turn: {
          startTs,
          modelId,
          lastReplyId: hasAnswer && at === reply ? lastReplyId : undefined,
          ...(at === last ? end : INNER_PART),
        },
        showAvatar: showAvatar && at === first,
        receipt: at === last ? receipt : undefined,
      };
    }
  }
  return rows;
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
  isEqual(a.turn, b.turn);
