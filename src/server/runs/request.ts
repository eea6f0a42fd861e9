import { withoutEscapes } from '../../common/markdown-escapes';
import type { Database } from '../core/database';
import { messageIn } from './messages';
import type { RunRow } from './run';

/** Whether the prompt is what somebody wrote. For a merge, or a command, this server writes one of its own. */
export function isAsWritten(db: Database, { room_id, prompt, details }: RunRow): boolean {
  const written = messageIn(db, room_id, JSON.parse(details ?? '{}').messageId ?? '')?.message.content;
  return written !== undefined && (written === prompt || withoutEscapes(written) === prompt);
}

/** What the run's person has written to it by themselves. "" where this server or another agent wrote the prompt. */
export const ownRequestOf = (db: Database, run: RunRow): string =>
  isAsWritten(db, run) && !JSON.parse(run.details!).fromAgentId ? run.prompt : '';
