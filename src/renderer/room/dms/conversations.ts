import type { DmConversation } from '../../../common/dms';
import type { DirectMessage } from '../../../common/room-events';

/** So many conversations are listed until the person asks for all. */
export const COLLAPSED_LIMIT = 8;

/** Whom the person has the message with. */
export const peerOf = ({ senderId, recipientId }: DirectMessage, myUserId: string): string =>
  senderId === myUserId ? recipientId : senderId;

const lastTime = ({ lastMessage }: DmConversation) => lastMessage?.createdAt ?? 0;

/** The newest first, those of the same time by name. */
export const sortConversations = (conversations: readonly DmConversation[]): DmConversation[] =>
  [...conversations].sort((a, b) => lastTime(b) - lastTime(a) || a.name.localeCompare(b.name));

/** The last message in one line. */
export function preview({ lastMessage }: DmConversation, myUserId: string): string {
  if (!lastMessage) return '';
  const line = lastMessage.content.replace(/\s+/g, ' ').trim();
  return lastMessage.senderId === myUserId ? `You: ${line}` : line;
}
