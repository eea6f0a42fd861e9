import type { SpaceMeta } from '../../common/chat';
import type { Database } from '../core/database';
import { messageIn, messageRow } from '../runs/messages';
import { receiptOfRun } from './receipt';

/** Whether a post is off the record: by its own mark, or by that of its thread's root. */
export const isOffRecord = (db: Database, roomId: string, space: SpaceMeta | undefined): boolean =>
  Boolean(space?.offRecord || (space?.threadId && messageIn(db, roomId, space.threadId)?.message.space?.offRecord));

/** Whether a message is an agent's answer to such a post. */
export const answersOffRecord = (db: Database, messageId: string | undefined): boolean =>
  receiptOfRun(db, messageRow(db, messageId ?? '')?.run_id ?? '')?.is_off_record === 1;
