import type { ChatMessage } from '../../common/chat';
import type { RoomSnapshot } from '../../common/rooms';
import { pendingApprovals } from '../approvals/request';
import type { ServerContext } from '../core/app';
import { agentsOf, cloudMeta } from '../rooms/info';
import { membersOfRoom } from '../rooms/people';
import { openPings } from '../rooms/reviews';
import type { RoomRow } from '../rooms/room';
import { runEngine } from '../runs/engine';
import { messagesBefore } from '../runs/messages';

/** How many messages a page gets when it opens a room, and with each step back. */
const WINDOW = 150;
export const HISTORY_PAGE = 100;

/** The room as somebody finds it who comes in now. */
export function roomSnapshot(ctx: ServerContext, room: RoomRow): RoomSnapshot {
  const { db } = ctx;
  runEngine(ctx).flush(room.id);
  const { messages, hasMore } = messagesBefore(db, { roomId: room.id }, null, WINDOW);
  const agents = agentsOf(ctx, room);
  const oldest = messages[0]?.ts ?? 0;
  const meta = cloudMeta(db, room.id);
  const hasOlder = db.prepare<unknown[], unknown>(
    'SELECT 1 FROM messages WHERE room_id = ? AND agent_id = ? AND ts < ? LIMIT 1',
  );
  return {
    messages,
    agents,
    hasMoreHistory: hasMore,
    // Without a word about an agent the page would ask for what it has already, and then never again.
    hasMoreByAgent: Object.fromEntries(
      agents.map(({ id }) => [id, hasMore && hasOlder.get(room.id, id, oldest) !== undefined]),
    ),
    pendingApprovals: pendingApprovals(db, room.id),
    openPings: openPings(db, room.id),
    ...(meta && { cloudMeta: meta }),
    members: membersOfRoom(ctx, room.id),
    takesMessageIds: true,
  };
}

/** The current state of an agent's messages since a moment: for a page that missed how they went on. */
export function messagesSince({ db }: ServerContext, roomId: string, agentId: string, ts: number): ChatMessage[] {
  return db
    .prepare<unknown[], { body: string }>(
      'SELECT body FROM messages WHERE room_id = ? AND agent_id = ? AND ts >= ? ORDER BY ts LIMIT 500',
    )
    .all(roomId, agentId, ts)
    .map(({ body }) => JSON.parse(body));
}
