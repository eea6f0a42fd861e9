import type { ChatMessage } from '../../../common/chat';
import { isSpaceMessage } from '../../../common/message-kinds';
import type { ServerContext } from '../../core/app';
import { transaction } from '../../core/transaction';
import { workQueue } from '../../memory/work-queue';
import { capture } from './capture';

const SLICE = { rows: 200, ms: 8 };

/** Indexes what was written before there was an index: once, in short slices, and after a restart from where it was. */
export function captureOlderMessages(ctx: ServerContext): () => void {
  const { db } = ctx;
  const next = () =>
    db
      .prepare<[], { after_row: number; last_row: number; due_at: number }>('SELECT *, 0 AS due_at FROM older_messages')
      .get();

  return workQueue(ctx, next, async (_, { after_row, last_row }) => {
    const until = performance.now() + SLICE.ms;
    // Tool calls hold whole files, and are never captured.
    const rows = db
      .prepare<number[], [number, string | null]>(
        `SELECT rowid, iif(call_id IS NULL, body, NULL) FROM messages WHERE rowid > ? AND rowid <= ?
         ORDER BY rowid LIMIT ${SLICE.rows}`,
      )
      .raw()
      .all(after_row, last_row);
    transaction(ctx, () => {
      if (rows.length === 0) return void db.prepare('DELETE FROM older_messages').run();
      let reached = after_row;
      for (const [rowid, body] of rows) {
        const message: ChatMessage | null = body && JSON.parse(body);
        // Nobody who wrote in a space back then was told that it would be captured.
        if (message && !isSpaceMessage(message)) capture(db, message);
        reached = rowid;
        if (performance.now() > until) break;
      }
      db.prepare('UPDATE older_messages SET after_row = ?').run(reached);
    });
  });
}
