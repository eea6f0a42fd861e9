/** Why Ardix stepped in, or didn't. */

import type { AmbientDecision, AmbientReason } from '../../../common/ask';
import type { ChatMessage } from '../../../common/chat';
import { DAY_MS, HOUR_MS } from '../../../common/durations';
import { spaceIdOf } from '../../../common/spaces';
import type { Database } from '../../core/database';
import { clip } from '../../search/passages';
import { isPostOffRecord } from '../capture/capture';
import { plainText } from '../capture/captured';

const KEPT = 500;
const MAX_CONTENT = 500;
const CAPS = [
  { ms: HOUR_MS, answers: 6 },
  { ms: DAY_MS, answers: 30 },
];
const TRIED: AmbientReason[] = ['team_fact', 'no_source', 'error'];

export function logDecision(
  db: Database,
  post: ChatMessage,
  reason: AmbientReason,
  { confidence, cause }: { confidence?: number; cause?: string } = {},
): void {
  const { id, roomId, senderName = '', space } = post;
  const messages = isPostOffRecord(db, post) ? [] : [{ id, senderName, content: clip(plainText(post), MAX_CONTENT) }];
  db.prepare(
    `INSERT INTO ambient_decisions (room_id, space_id, reason, confidence, cause, created_at, messages)
     SELECT id, ?, ?, ?, ?, ?, ? FROM rooms WHERE id = ?`,
  ).run(spaceIdOf(space), reason, confidence ?? null, cause ?? null, Date.now(), JSON.stringify(messages), roomId);
  // However busy the room is, the last day's answers stay for the caps to count.
  db.prepare(
    `DELETE FROM ambient_decisions WHERE room_id = @roomId AND NOT (reason = 'team_fact' AND created_at > @since)
     AND seq <= (SELECT seq FROM ambient_decisions WHERE room_id = @roomId ORDER BY seq DESC LIMIT 1 OFFSET ${KEPT})`,
  ).run({ roomId, since: Date.now() - DAY_MS });
}

export function hasReachedCap(db: Database, roomId: string): boolean {
  const answersSince = db
    .prepare<unknown[], number>(
      "SELECT count(*) FROM ambient_decisions WHERE room_id = ? AND reason = 'team_fact' AND created_at > ?",
    )
    .pluck();
  return CAPS.some(({ ms, answers }) => answersSince.get(roomId, Date.now() - ms)! >= answers);
}

export const decisionsIn = (db: Database, roomId: string, limit = KEPT): AmbientDecision[] =>
  db
    .prepare<unknown[], Omit<AmbientDecision, 'posted' | 'reply' | 'messages'> & { messages: string }>(
      `SELECT CAST(seq AS TEXT) AS id, reason, cause, confidence AS noul, created_at AS createdAt, space_id AS spaceId,
         messages
       FROM ambient_decisions WHERE room_id = ? ORDER BY seq DESC LIMIT ?`,
    )
    .all(roomId, Math.min(limit, KEPT))
    .map((row) => ({
      ...row,
      posted: row.reason === 'team_fact',
      reply: TRIED.includes(row.reason),
      messages: JSON.parse(row.messages),
    }));
