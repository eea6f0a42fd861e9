import type { Socket } from 'socket.io';
import { z } from 'zod';
import { decideApproval } from '../approvals/approvals';
import type { Person, ServerContext } from '../core/app';
import { sentDirectMessages } from '../dms/direct-message';
import { wakeHosted } from '../hosted/hosted';
import { statusDetail } from '../room-agents/agent-runs';
import { skipQuestions } from '../room-agents/ask-questions';
import { diffChannel, readDiff, sendDiff } from '../room-agents/diffs';
import { messageAgent, messageText, ploveExtras, postInSpace } from '../room-agents/messaging';
import { approvePlan, dismissPlan } from '../room-agents/plans';
import { revertChanges } from '../room-agents/reverts';
import { listen, onRoomConnection, type RoomConnection, roomSocketHandlers } from '../rooms/connections';
import { awayFromControls, grantDrive, releaseDrive, requestDrive, showRequests } from '../rooms/control';
import { leaveRoom, removeFromRoom } from '../rooms/membership';
import { enterRoom, exitRoom, joinRoom } from '../rooms/people';
import { ackReview, dismissReview, flagReview } from '../rooms/reviews';
import { personInRoom, requireRoomRole, roomAccess } from '../rooms/room';
import { seatOf, seatsOf } from '../rooms/seat';
import { runEngine } from '../runs/engine';
import { messagesBefore, roomChannel, sentMessages } from '../runs/messages';
import { HISTORY_PAGE, messagesSince, roomSnapshot } from './snapshot';

const id = z.string().min(1).max(200);
const idOrNone = z.string().max(200).nullable();

/** Lets people into rooms: connecting is joining. */
export function serveRoomSockets(ctx: ServerContext): void {
  ctx.onRootSocket('roomId', (socket, person, roomId) => {
    const connection: RoomConnection = { socket: socket as unknown as RoomConnection['socket'], person, roomId };
    // What the page sent while it was offline comes right behind this event.
    for (const connect of roomSocketHandlers(ctx)) connect(connection);
    welcome(ctx, connection, person, socket);
  });
  onRoomConnection(ctx, (connection) => {
    listenToTranscript(ctx, connection);
    listenToPeople(ctx, connection);
  });
}

function welcome(ctx: ServerContext, connection: RoomConnection, person: Person, plain: Socket): void {
  const { db } = ctx;
  const { roomId, socket } = connection;
  const access = roomAccess(db, person, roomId);
  if (!access) {
    socket.emit('kicked', 'This session isn’t open to you.');
    socket.disconnect(true);
    return;
  }
  if (!access.hasJoined) joinRoom(ctx, person.id, roomId);
  // First, so that they see themselves in it.
  enterRoom(ctx, connection);
  plain.on('disconnect', () => {
    exitRoom(ctx, connection);
    awayFromControls(ctx, roomId, person.id);
  });
  const snapshot = roomSnapshot(ctx, access.room);
  socket.emit('room-snapshot', snapshot);
  // A page keeps the last status that it heard, and a run may have ended while it was away.
  for (const seat of seatsOf(db, roomId)) socket.emit('agent-status', seat.id, seat.status, statusDetail(ctx, seat));
  for (const { id, role, status, content, thinking } of snapshot.messages) {
    if (role === 'assistant' && status === 'streaming') {
      socket.emit('chat-delta', id, content, status, thinking ? { thinking } : null);
    }
  }
  plain.join([roomChannel(roomId), personInRoom(roomId, person.id)]);
  showRequests(ctx, connection);
}

function listenToTranscript(ctx: ServerContext, connection: RoomConnection): void {
  const { db } = ctx;
  const { socket, person, roomId } = connection;
  const mayRead = () => requireRoomRole(db, person, roomId, 'read');
  const isHere = () => socket.connected;

  const bound = z.object({ agentId: id.optional(), beforeTs: z.number().optional() });
  listen(connection, 'load-chat-history', [bound], ({ agentId, beforeTs }) => {
    mayRead();
    runEngine(ctx).flush(roomId);
    const scope = agentId === undefined ? {} : { agentId };
    socket.emit('chat-history-page', {
      ...messagesBefore(db, { roomId, ...scope }, beforeTs ?? null, HISTORY_PAGE),
      ...scope,
    });
  });
  listen(connection, 'resync-agent-messages', [z.object({ agentId: id, sinceTs: z.number() })], (since) => {
    mayRead();
    runEngine(ctx).flush(roomId);
    socket.emit('chat-resync', { messages: messagesSince(ctx, roomId, since.agentId, since.sinceTs) });
  });
  listen(connection, 'find-messages', [z.array(id).max(500)], (ids) => {
    const found = [sentMessages, sentDirectMessages].flatMap((find) => find(db, person.id, ids));
    socket.emit('messages-found', found, ids);
  });
  listen(connection, 'request-diff', [idOrNone], async (agentId) => {
    const { room } = mayRead();
    const seat = agentId ? seatOf(db, roomId, agentId) : seatsOf(db, roomId)[0];
    if (!seat) return;
    socket.join(diffChannel(seat.id));
    if (seat.runtime === 'cloud') await wakeHosted(ctx, seat, room.org_id);
    sendDiff(ctx, [connection], await readDiff(ctx, seat), seat.id);
  });
  listen(connection, 'hide-diff', [id], (agentId) => void socket.leave(diffChannel(agentId)));
  listen(connection, 'revert-changes', [z.object({ messageId: id })], ({ messageId }) =>
    revertChanges(ctx, person, roomId, messageId),
  );

  listen(connection, 'plove-message', [messageText, messageText.nullable(), ploveExtras], (first, second, extras) =>
    second === null
      ? messageAgent(ctx, person, roomId, null, first, extras, isHere)
      : messageAgent(ctx, person, roomId, first, second, extras, isHere),
  );
  listen(connection, 'space-message', [messageText, ploveExtras], (post, extras) =>
    postInSpace(ctx, person, roomId, post, extras),
  );
  const others = () => socket.to(roomChannel(roomId));
  listen(connection, 'typing', [id], (agentId) => {
    mayRead();
    others().emit('typing', { socketId: socket.id, agentId, name: person.name });
  });
  listen(connection, 'typing-stop', [idOrNone], (agentId) => {
    others().emit('typing-stop', { socketId: socket.id, ...(agentId && { agentId }) });
  });

  listen(connection, 'approve-plan', [z.object({ messageId: id })], ({ messageId }) =>
    approvePlan(ctx, person, roomId, messageId),
  );
  listen(connection, 'dismiss-plan', [z.object({ messageId: id })], ({ messageId }) =>
    dismissPlan(ctx, person, roomId, messageId),
  );
  listen(connection, 'skip-questions', [id], (agentId) => skipQuestions(ctx, person, roomId, agentId));
  const always = z.object({ alwaysAllow: z.boolean().optional() }).nullable();
  listen(connection, 'tool-approval-decision', [id, z.boolean(), always], (requestId, approved, options) =>
    decideApproval(ctx, person, roomId, { id: requestId, approved, alwaysAllow: options?.alwaysAllow === true }),
  );
}

function listenToPeople(ctx: ServerContext, connection: RoomConnection): void {
  const { person, roomId } = connection;
  listen(connection, 'request-drive', [idOrNone], (agentId) => requestDrive(ctx, connection, agentId || null));
  listen(connection, 'release-drive', [idOrNone], (agentId) => releaseDrive(ctx, connection, agentId || null));
  listen(connection, 'grant-drive', [id, idOrNone], (first, second) => {
    if (second) grantDrive(ctx, connection, first, second);
    else grantDrive(ctx, connection, null, first);
  });

  const request = z.object({ note: z.string().trim().default(''), targetUserIds: z.array(id).max(500).default([]) });
  listen(connection, 'flag-review', [request], (review) => flagReview(ctx, person, roomId, review));
  listen(connection, 'ack-review', [id], (pingId) => void ackReview(ctx, person, roomId, pingId));
  listen(connection, 'dismiss-review', [id], (pingId) => dismissReview(ctx, person, roomId, pingId));

  listen(connection, 'leave-room', [], () => leaveRoom(ctx, person, roomId));
  listen(connection, 'remove-member', [id], (personId) => removeFromRoom(ctx, person, roomId, personId));
}
