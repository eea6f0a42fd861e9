/** The cards in chats that show what agents have written. */
import type { MessageDoc } from '../../common/chat';
import type { ToolCaller } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { roomById } from '../rooms/room';
import { addMessage, changeMessage } from '../runs/messages';
import { type DocRow, versionOf } from './doc';
import { excerptOf } from './excerpt';

/** Whether those who read a room's transcript may see the doc there. */
export const isShownIn = (db: Database, roomId: string, { room_id, visibility }: DocRow) =>
  room_id === roomId ||
  visibility === 'workspace' ||
  visibility === 'public' ||
  (room_id !== null && roomById(db, room_id)?.visibility === 'team');

function cardOf({ db }: ServerContext, roomId: string, doc: DocRow, change: MessageDoc['change']): MessageDoc {
  const { id, title, version, summary } = doc;
  const preview = isShownIn(db, roomId, doc) && { summary, excerpt: excerptOf(versionOf(db, doc).content) };
  return { id, title, version, change, ...preview };
}

/** One card for each doc that a run writes, however often it does. */
export function showCard(ctx: ServerContext, caller: ToolCaller, doc: DocRow, change: MessageDoc['change']): void {
  const { roomId, agentId, run } = caller;
  const docs = [cardOf(ctx, roomId, doc, change)];
  const shown = ctx.db
    .prepare<unknown[], { id: string }>("SELECT id FROM messages WHERE run_id = ? AND body ->> '$.docs[0].id' = ?")
    .get(run?.id, doc.id);
  if (shown) changeMessage(ctx, shown.id, { docs });
  else addMessage(ctx, { roomId, agentId, role: 'assistant', content: '', status: 'done', docs }, { runId: run?.id });
}

/** After a person's change the newest card shows the doc as it is now. Those before it tell what agents wrote then. */
export function renewCard(ctx: ServerContext, doc: DocRow): void {
  const card = ctx.db
    .prepare<[string], { id: string; room_id: string; change: MessageDoc['change'] }>(
      `SELECT m.id, m.room_id, body ->> '$.docs[0].change' AS change FROM doc_readers r JOIN messages m USING (run_id)
       WHERE doc_id = ? AND body ->> '$.docs[0].id' = doc_id ORDER BY ts DESC LIMIT 1`,
    )
    .get(doc.id);
  if (card) changeMessage(ctx, card.id, { docs: [cardOf(ctx, card.room_id, doc, card.change)] });
}
