/** The reasons to stay quiet that a post itself gives. */
import { type AmbientReason, questionToArdix } from '../../../common/ask';
import type { ChatMessage } from '../../../common/chat';
import { isSpaceMessage } from '../../../common/message-kinds';
import type { Database } from '../../core/database';
import { roomAccess } from '../../rooms/room';
import { sentencesOf } from '../../search/passages';
import { wordsOf } from '../../search/words';
import { isQuestion } from '../asks';
import { isPostOffRecord } from '../capture/capture';
import { plainText } from '../capture/captured';
import type { Question } from '../question';
import { hasReachedCap } from './ambient-log';
import { isOfArdix } from './conversation';

const MIN_WORDS = 3;
const MIN_SEARCHED = 2;
const GREETING = /^(?:hey|hi|hello|so|ok|okay)\b[\s,!]*/;
const TO_A_PERSON = /\b(?:can|could|would|will) you\b/i;
const PLANNING = /\b(?:should we|shall we|what do you (?:all )?think|how about we|what if we)\b/i;

/** The person's own words: without what they quote, and without blocks of code. */
export const ownWords = (post: ChatMessage): string =>
  plainText(post)
    .replace(/```[\s\S]*?(?:```|$)|^>.*$/gm, '')
    .trim();

function beginsWithName(db: Database, { roomId }: ChatMessage, text: string): boolean {
  const firstWord = (words: string) =>
    /^[\p{L}\p{N}]+(?![\p{L}\p{N}'’])/u.exec(words.toLowerCase().replace(GREETING, ''))?.[0];
  const first = firstWord(text);
  return db
    .prepare<unknown[], string>(
      `SELECT name FROM people WHERE id IN (SELECT person_id FROM room_members WHERE room_id = @roomId
         UNION SELECT person_id FROM members JOIN rooms r USING (org_id) WHERE r.id = @roomId)`,
    )
    .pluck()
    .all({ roomId })
    .some((name) => first !== undefined && firstWord(name) === first);
}

/** Null for a question that is worth a search. */
export function reasonToStayQuiet(db: Database, post: ChatMessage, { words }: Question): AmbientReason | null {
  const { roomId, senderUserId = '', space, content } = post;
  const text = isOfArdix(post) ? content : ownWords(post);
  if (!text) return 'empty';
  // Some scripts put no blanks between their words.
  if (Math.max(text.split(/\s+/).length, /[^\0-\u2e7f]/.test(text) ? wordsOf(text).length : 0) < MIN_WORDS)
    return 'trivial';
  if (isOfArdix(post)) return 'vorn';
  const mentions =
    space?.mentionUserIds?.length || /(?:^|\s)@\p{L}[^\s/]*(?!\S)/u.test(text) || questionToArdix(content);
  if (mentions || !isSpaceMessage(post)) return 'addressed';
  if (isPostOffRecord(db, post)) return 'off_record';
  if (hasReachedCap(db, roomId)) return 'rate_limited';
  if (roomAccess(db, { id: senderUserId }, roomId)?.room.status !== 'active') return 'room_unavailable';
  if (!sentencesOf(text).some(isQuestion)) return 'social';
  if (beginsWithName(db, post, text) || TO_A_PERSON.test(text)) return 'aimed_at_person';
  if (PLANNING.test(text)) return 'planning';
  return words.length < MIN_SEARCHED ? 'too_vague' : null;
}

/** What a post asks. What it tells beside that would find sources that don't answer it. */
export const questionsIn = (text: string): string => sentencesOf(text).filter(isQuestion).join(' ');
