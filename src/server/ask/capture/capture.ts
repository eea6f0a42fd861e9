/** Which messages Ardix may search. That is decided once, when a message is whole. */
import { questionToArdix } from '../../../common/ask';
import type { ChatMessage } from '../../../common/chat';
import { isSpaceMessage } from '../../../common/message-kinds';
import type { PostPlace } from '../../../common/spaces';
import { type Database, isStoreDown } from '../../core/database';
import { answersOffRecord, isOffRecord } from '../../memory/off-record';
import { remembersByItself, roomPolicy } from '../../memory/settings';
import { detailsOf } from '../../room-agents/prompt';
import { roomById } from '../../rooms/room';
import { messageIn, messageRow } from '../../runs/messages';
import { runById } from '../../runs/run';
import { onlyAsks } from '../asks';
import { addCaptured, type CapturedRow, capturedOf, conversationOf, plainText } from './captured';

type Origin = Pick<CapturedRow, 'author_name' | 'person_id' | 'run_id'> & { place?: PostPlace };

export const isPost = ({ role, space }: ChatMessage) => role === 'user' && space?.origin === 'space';

/** By its own mark or its thread's, or since it is the answer to such a post, or hands that on. */
export const isPostOffRecord = (db: Database, { id, roomId, space }: ChatMessage): boolean =>
  isOffRecord(db, roomId, space) || answersOffRecord(db, id) || answersOffRecord(db, space?.handoff?.messageId);

function ofPerson(db: Database, message: ChatMessage): Origin | null {
  const { content, senderName = '', senderUserId = null, space } = message;
  if (questionToArdix(content) || isPostOffRecord(db, message)) return null;
  return { author_name: senderName, person_id: senderUserId, run_id: null, place: isPost(message) ? space : undefined };
}

function ofAgent(db: Database, { id, roomId, status }: ChatMessage): Origin | null {
  const run = runById(db, messageRow(db, id)?.run_id ?? '');
  if (status !== 'done' || !run || answersOffRecord(db, id)) return null;
  const { messageId = '', place } = detailsOf(run);
  // A run whose memory failed, or that is older than the memory, has no receipt that would tell.
  if (isOffRecord(db, roomId, messageIn(db, roomId, messageId)?.message.space)) return null;
  const label = db.prepare<[string], string>('SELECT label FROM seats WHERE id = ?').pluck().get(run.agent_id);
  return { author_name: label ?? 'Agent', person_id: run.person_id, run_id: run.id, place };
}

function captureIfWanted(db: Database, message: ChatMessage): void {
  const { id, role, roomId, agentId, ts } = message;
  const room = roomById(db, roomId);
  if (!room || capturedOf(db, id)) return;
  const isWanted = isSpaceMessage(message)
    ? roomPolicy(db, room).spaceCapture
    : remembersByItself(db, room.org_id, `room:${roomId}`);
  const origin = isWanted && (role === 'user' ? ofPerson(db, message) : ofAgent(db, message));
  if (!origin) return;
  const { place, ...author } = origin;
  const where = { message_id: id, room_id: roomId, conversation: conversationOf(place, agentId), ts };
  addCaptured(db, room.org_id, { ...author, ...where, only_asks: +onlyAsks(plainText(message)) });
}

/** Call it in the transaction that stores the message, which is kept also when it can't be indexed. */
export function capture(db: Database, message: ChatMessage): void {
  if ((message.role !== 'user' && message.role !== 'assistant') || !message.content.trim()) return;
  try {
    db.transaction(captureIfWanted)(db, message);
  } catch (error) {
    if (isStoreDown(error)) throw error;
    console.error('[server] ask', error);
  }
}
