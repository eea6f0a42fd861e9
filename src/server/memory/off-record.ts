import type { SpaceMeta } from '../../common/chat';
import type { Database } from '../core/database';
import { messageIn, messageRow } from '../runs/messages';
import type { RunRow } from '../runs/run';
import { receiptOfRun } from './receipt';

export const isRunOffRecord = (db: Database, run: Pick<RunRow, 'id'> | undefined): boolean =>
  run !== undefined && receiptOfRun(db, run.id)?.is_off_record === 1;

/** Whether a message is an agent's answer to a post off the record. */
export const answersOffRecord = (db: Database, messageId: string | undefined): boolean =>
  isRunOffRecord(db, { id: messageRow(db, messageId ?? '')?.run_id ?? '' });

/** Whether a post is off the record: by its own mark, or because its thread hangs on such a post or on an answer to it. */
export function isOffRecord(db: Database, roomId: string, space: SpaceMeta | undefined): boolean {
  if (space?.offRecord) return true;
  const root = space?.threadId ? messageIn(db, roomId, space.threadId)?.message : undefined;
  return root !== undefined && (root.space?.offRecord === true || answersOffRecord(db, root.id));
}
