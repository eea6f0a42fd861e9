/** The cards in chats that show what agents have written. */
import type { MessageDoc } from '../../common/chat';
import type { ToolCaller } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { roomById } from '../rooms/room';
import { addMessage, changeMessage, messageRow } from '../runs/messages';
import { type DocRow, versionOf } from './doc';
import { excerptOf } from './excerpt';

/** Whether those who read a room's transcript may see the doc there. */
export const isShownIn = (db: Database, roomId: string, { room_id, visibility }: DocRow) =>
  room_id === roomId ||
  visibility === 'workspace' ||
  visibility === 'public' ||
  (room_id !== null && roomById(db, room_id)?.visibility === 'team');

/** Shows a doc as it is now on its newest card. Each run that writes it begins one; those before tell what was written then. */
export function showCard(ctx: ServerContext, doc: DocRow, writer?: ToolCaller): void {
  const last = messageRow(ctx.db, doc.card_id ?? '');
  const roomId = writer?.roomId ?? last?.room_id;
  if (!roomId) return;
  const { id, title, version, summary } = doc;
  const preview = isShownIn(ctx.db, roomId, doc) && { summary, excerpt: excerptOf(versionOf(ctx.db, doc).content) };
  const docs: MessageDoc[] = [{ id, title, version, change: version > 1 ? 'updated' : 'created', ...preview }];
  if (last && (!writer || writer.run?.id === last.run_id)) return void changeMessage(ctx, last.id, { docs });
  const { agentId, run } = writer!;
  const card = { roomId, agentId, role: 'assistant', content: '', status: 'done', docs } as const;
  ctx.db.prepare('UPDATE docs SET card_id = ? WHERE id = ?').run(addMessage(ctx, card, { runId: run?.id }).id, id);
}
