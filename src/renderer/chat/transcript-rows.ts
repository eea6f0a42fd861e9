/** The rows of a transcript: its items, with each turn cut into its parts, since a turn may hold hours of work. */
import type { ChatMessage } from '../../common/chat';
import type { MemoryReceipt } from '../../common/memory';
import { GROUP_WINDOW_MS } from './slack-row';
import {
  type ChatItem,
  itemAgentId,
  itemKey,
  sameChatItem,
  sameFacts,
  type TurnChunk,
  type TurnFacts,
  turnFacts,
} from './timeline';

export interface TranscriptRow {
  key: string;
  item: TurnChunk;
  agentId?: string;
  /** Set when the item is a part of a turn. */
  turn?: TurnFacts;
  showAvatar: boolean;
  receipt?: MemoryReceipt;
}

const senderOf = ({ senderUserId, senderName }: ChatMessage) => senderUserId || senderName;

const personMessage = (item?: ChatItem) =>
  item?.type === 'message' && item.message.role === 'user' ? item.message : undefined;

const isArdixAnswer = (item: ChatItem) =>
  item.type === 'message' && item.message.role === 'system' && Boolean(item.message.senderName);

/** Whether a row has to say who speaks. */
function showsAvatar(item: ChatItem, before?: ChatItem): boolean {
  if (!before) return true;
  const person = personMessage(item);
  const personBefore = personMessage(before);
  if (!person) return Boolean(personBefore) || isArdixAnswer(before) || itemAgentId(item) !== itemAgentId(before);
  if (!personBefore || senderOf(person) !== senderOf(personBefore)) return true;
  return person.ts - personBefore.ts >= GROUP_WINDOW_MS;
}

/** A request for approval interrupts a turn, whose last reply is still to come. */
const goesOnAfterApproval = (agentId?: string, next?: ChatItem) =>
  next?.type === 'message' && Boolean(next.message.approval) && next.message.agentId === agentId;

export function transcriptRows(items: ChatItem[], receipts: Map<string, MemoryReceipt>): TranscriptRow[] {
  return items.flatMap((item, index): TranscriptRow[] => {
    const key = itemKey(item);
    const agentId = itemAgentId(item);
    const showAvatar = showsAvatar(item, items[index - 1]);
    const receipt = receipts.get(key);
    if (item.type !== 'turn') return [{ key, item, agentId, showAvatar, receipt }];
    const facts = turnFacts(item.items);
    const turn = goesOnAfterApproval(agentId, items[index + 1]) ? { ...facts, lastReplyId: undefined } : facts;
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
  sameChatItem(a.item, b.item) &&
  sameFacts(a.turn, b.turn);
