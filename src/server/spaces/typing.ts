import { z } from 'zod';
import type { SpaceTyper } from '../../common/room-events';
import type { ServerContext } from '../core/app';
import { afterCommit } from '../core/transaction';
import { listen, onRoomConnection } from '../rooms/connections';
import { requireRoomRole, roomAccess } from '../rooms/room';
import { roomChannel, toChannel } from '../runs/messages';

/** Pages renew their entry every 1.5 s while somebody types. */
const EXPIRY_MS = 5000;

interface Entry {
  roomId: string;
  personId: string;
  typer: SpaceTyper;
  expiry: NodeJS.Timeout;
}

/** Keeps the list of who is typing in each room's spaces, one entry for each connection, and pushes its changes. */
export function serveTyping(ctx: ServerContext): void {
  const entries = new Map<string, Entry>();
  const typersIn = (roomId: string) =>
    [...entries.values()].filter((entry) => entry.roomId === roomId).map(({ typer }) => typer);
  const broadcast = (roomId: string) => toChannel(ctx, roomChannel(roomId)).emit('space-typing', typersIn(roomId));

  function drop(socketId: string): void {
    const entry = entries.get(socketId);
    if (!entry) return;
    clearTimeout(entry.expiry);
    entries.delete(socketId);
    broadcast(entry.roomId);
  }

  onRoomConnection(ctx, (connection) => {
    const { socket, person, roomId } = connection;
    if (!roomAccess(ctx.db, person, roomId)) return;
    socket.emit('space-typing', typersIn(roomId));
    socket.on('disconnect', () => drop(socket.id));
    listen(connection, 'space-typing', [z.boolean(), z.string().max(200).nullable()], (isTyping, threadId) => {
      if (!isTyping) return drop(socket.id);
      requireRoomRole(ctx.db, person, roomId, 'read');
      const former = entries.get(socket.id);
      clearTimeout(former?.expiry);
      const typer = { socketId: socket.id, name: person.name, ...(threadId && { threadId }) };
      const expiry = setTimeout(() => drop(socket.id), EXPIRY_MS).unref();
      entries.set(socket.id, { roomId, personId: person.id, typer, expiry });
      if (!former || former.typer.threadId !== typer.threadId) broadcast(roomId);
    });
  });

  ctx.events.on('space-post', ({ roomId, senderUserId }) =>
    afterCommit(ctx, () => {
      for (const [socketId, entry] of entries) {
        if (entry.roomId === roomId && entry.personId === senderUserId) drop(socketId);
      }
    }),
  );
}
