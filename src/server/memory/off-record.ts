import type { SpaceMeta } from '../../common/chat';
import type { Database } from '../core/database';
import { messageIn } from '../runs/messages';

/** Whether a post is off the record: by its own mark, or by that of its thread's root. */
export const isOffRecord = (db: Database, roomId: string, space: SpaceMeta | undefined): boolean =>
  Boolean(space?.offRecord || (space?.threadId && messageIn(db, roomId, space.threadId)?.message.space?.offRecord));
