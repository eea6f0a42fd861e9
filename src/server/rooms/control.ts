import type { ServerContext } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { perServer } from '../core/per-server';
import { toChannel } from '../runs/messages';
import type { RoomConnection } from './connections';
import { broadcastPeople, connectionsIn, peopleOnline } from './people';
import { personInRoom, requireRoomRole } from './room';
import { clearDrivers, seatOf, seatsOf, updateSeat } from './seat';

/** How long a request for control stays open, and how long somebody who is away keeps it. */
export const controlPatience = perServer(() => ({ requestMs: 60_000, awayMs: 60_000 }));

interface OpenRequest {
  roomId: string;
  /** Null stands for every agent of the room. */
  agentId: string | null;
  personId: string;
  /** The connection that people grant it to; by then the person may have another one. */
  socketId: string;
  /** Everyone who was shown the request. */
  asked: Set<string>;
  timer: NodeJS.Timeout;
}

const openRequests = perServer(() => new Set<OpenRequest>());

/** The agents that a request means. */
const agentsMeant = ({ db }: ServerContext, roomId: string, agentId: string | null) =>
  agentId === null ? seatsOf(db, roomId) : [seatOf(db, roomId, agentId)];

function setDriver(ctx: ServerContext, roomId: string, agentId: string | null, personId: string | null): void {
  for (const { id } of agentsMeant(ctx, roomId, agentId)) updateSeat(ctx.db, id, { driver_id: personId });
  broadcastPeople(ctx, roomId);
}

function endRequest(ctx: ServerContext, request: OpenRequest, event: 'drive-granted' | 'drive-released'): void {
  clearTimeout(request.timer);
  openRequests(ctx).delete(request);
  const heard = event === 'drive-granted' ? [request.personId, ...request.asked] : [request.personId];
  for (const personId of new Set(heard)) toChannel(ctx, personInRoom(request.roomId, personId)).emit(event);
}

const requestsOf = (ctx: ServerContext, roomId: string, personId: string) =>
  [...openRequests(ctx)].filter((request) => request.roomId === roomId && request.personId === personId);

/** Gives control at once where nobody is in the way, else asks those who can give it. */
export function requestDrive(
  ctx: ServerContext,
  { person, roomId, socket }: RoomConnection,
  agentId: string | null,
): void {
  const { canManage } = requireRoomRole(ctx.db, person, roomId, 'engage');
  const drivers = agentsMeant(ctx, roomId, agentId).flatMap(({ driver_id }) =>
    driver_id && driver_id !== person.id ? [driver_id] : [],
  );
  for (const earlier of requestsOf(ctx, roomId, person.id)) endRequest(ctx, earlier, 'drive-released');
  if (drivers.length === 0 || canManage) {
    setDriver(ctx, roomId, agentId, person.id);
    toChannel(ctx, personInRoom(roomId, person.id)).emit('drive-granted');
    return;
  }
  const managers = connectionsIn(ctx, roomId).filter(
    (connection) => requireRoomRole(ctx.db, connection.person, roomId, 'read').canManage,
  );
  const asked = new Set([...drivers, ...managers.map((connection) => connection.person.id)]);
  const request: OpenRequest = {
    roomId,
    agentId,
    personId: person.id,
    socketId: socket.id,
    asked,
    timer: setTimeout(() => endRequest(ctx, request, 'drive-released'), controlPatience(ctx).requestMs).unref(),
  };
  openRequests(ctx).add(request);
  const about = agentId === null ? {} : { agentId };
  toChannel(ctx, personInRoom(roomId, person.id)).emit('drive-request-pending', about);
  for (const personId of asked) {
    toChannel(ctx, personInRoom(roomId, personId)).emit('drive-requested', {
      socketId: socket.id,
      ...about,
      name: person.name,
    });
  }
}

/** Hands control to the person at that connection; the driver may, and whoever manages the room. */
export function grantDrive(
  ctx: ServerContext,
  { person, roomId }: RoomConnection,
  agentId: string | null,
  toSocketId: string,
): void {
  const { canManage } = requireRoomRole(ctx.db, person, roomId, 'read');
  if (!canManage && agentsMeant(ctx, roomId, agentId).some(({ driver_id }) => driver_id !== person.id)) {
    throw forbidden('Only who has control of the agent can hand it on.');
  }
  const connection = connectionsIn(ctx, roomId).find(({ socket }) => socket.id === toSocketId);
  const request = [...openRequests(ctx)].find((each) => each.socketId === toSocketId);
  const personId = connection?.person.id ?? request?.personId;
  if (!personId) throw conflict('Whoever asked for control has left.');
  requireRoomRole(ctx.db, { id: personId }, roomId, 'engage');
  setDriver(ctx, roomId, agentId, personId);
  const answered = requestsOf(ctx, roomId, personId);
  for (const request of answered) endRequest(ctx, request, 'drive-granted');
  if (answered.length === 0) toChannel(ctx, personInRoom(roomId, personId)).emit('drive-granted');
}

export function releaseDrive(ctx: ServerContext, { person, roomId }: RoomConnection, agentId: string | null): void {
  for (const request of requestsOf(ctx, roomId, person.id)) endRequest(ctx, request, 'drive-released');
  for (const { id, driver_id } of agentsMeant(ctx, roomId, agentId)) {
    if (driver_id === person.id) updateSeat(ctx.db, id, { driver_id: null });
  }
  broadcastPeople(ctx, roomId);
  toChannel(ctx, personInRoom(roomId, person.id)).emit('drive-released');
}

/** Somebody's last window is gone: what they asked for ends, and after a while their control does. */
export function awayFromControls(ctx: ServerContext, roomId: string, personId: string): void {
  if (peopleOnline(ctx, roomId).has(personId)) return;
  setTimeout(() => {
    if (!ctx.db.open || peopleOnline(ctx, roomId).has(personId)) return;
    for (const request of requestsOf(ctx, roomId, personId)) endRequest(ctx, request, 'drive-released');
    if (clearDrivers(ctx.db, roomId, personId)) broadcastPeople(ctx, roomId);
  }, controlPatience(ctx).awayMs).unref();
}

/** After a restart nobody is there yet: whoever had control gets the same time to come back. */
export function watchAbsentDrivers(ctx: ServerContext): void {
  const drivers = ctx.db
    .prepare<[], { room_id: string; driver_id: string }>(
      'SELECT DISTINCT room_id, driver_id FROM seats WHERE driver_id IS NOT NULL',
    )
    .all();
  for (const { room_id, driver_id } of drivers) awayFromControls(ctx, room_id, driver_id);
}
