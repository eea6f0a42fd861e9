import type { DriveRequests } from '../../common/rooms';
import type { Person, ServerContext } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { afterCommit } from '../core/transaction';
import { toChannel } from '../runs/messages';
import type { RoomConnection } from './connections';
import { broadcastPeople, connectionsIn, peopleOnline } from './people';
import { personInRoom, requireActive, requireRoomRole, roomAccess } from './room';
import { endDriving, seatOf, seatsOf, updateSeat } from './seat';

/** How long a request for control stays open, and how long somebody who is away keeps it. */
export const controlPatience = perServer(() => ({ requestMs: 60_000, awayMs: 60_000 }));

interface OpenRequest {
  id: string;
  roomId: string;
  /** Null stands for every agent of the room. */
  agentId: string | null;
  person: Person;
  /** The connection that people grant it to; by then the person may have another one. */
  socketId: string;
  /** Everyone who is shown the request. */
  asked: Set<string>;
  timer: NodeJS.Timeout;
}

const openRequests = perServer(() => new Set<OpenRequest>());

/** The agents that a request means. */
const agentsMeant = ({ db }: ServerContext, roomId: string, agentId: string | null) =>
  seatsOf(db, roomId).filter(({ id }) => agentId === null || id === agentId);

/** The others who have control of what the person asks for. */
const inTheWay = (ctx: ServerContext, { roomId, agentId, person }: OpenRequest): string[] =>
  agentsMeant(ctx, roomId, agentId).flatMap(({ driver_id }) =>
    driver_id && driver_id !== person.id ? [driver_id] : [],
  );

function setDriver(ctx: ServerContext, roomId: string, agentId: string | null, personId: string): void {
  for (const { id } of agentsMeant(ctx, roomId, agentId)) updateSeat(ctx.db, id, { driver_id: personId });
  broadcastPeople(ctx, roomId);
}

const toPerson = (ctx: ServerContext, roomId: string, personId: string) =>
  toChannel(ctx, personInRoom(roomId, personId));

/** Whoever was asked is told "granted" in any case, which takes the question from their screen. */
function endRequest(ctx: ServerContext, request: OpenRequest, event: 'drive-granted' | 'drive-released'): void {
  const { roomId, person, asked, timer } = request;
  clearTimeout(timer);
  openRequests(ctx).delete(request);
  toPerson(ctx, roomId, person.id).emit(event);
  for (const personId of asked) toPerson(ctx, roomId, personId).emit('drive-granted');
}

const requestsIn = (ctx: ServerContext, roomId: string) =>
  [...openRequests(ctx)].filter((request) => request.roomId === roomId);

const requestsOf = (ctx: ServerContext, roomId: string, personId: string) =>
  requestsIn(ctx, roomId).filter(({ person }) => person.id === personId);

const aboutOf = ({ agentId }: OpenRequest) => (agentId === null ? {} : { agentId });
const questionOf = (request: OpenRequest) => ({
  id: request.id,
  socketId: request.socketId,
  ...aboutOf(request),
  name: request.person.name,
});

function requestsFor(ctx: ServerContext, roomId: string, personId: string): DriveRequests {
  const [own] = requestsOf(ctx, roomId, personId);
  const asked = requestsIn(ctx, roomId).filter((request) => request.asked.has(personId));
  return { asked: asked.map(questionOf), own: own ? aboutOf(own) : null };
}

/** Puts a request to those who can grant it now. */
function ask(ctx: ServerContext, request: OpenRequest): void {
  const { roomId, person, asked } = request;
  const managers = connectionsIn(ctx, roomId).filter(
    (connection) => roomAccess(ctx.db, connection.person, roomId)?.canManage,
  );
  request.asked = new Set([...inTheWay(ctx, request), ...managers.map((connection) => connection.person.id)]);
  toPerson(ctx, roomId, person.id).emit('drive-request-pending', aboutOf(request));
  for (const personId of asked) {
    if (!request.asked.has(personId)) toPerson(ctx, roomId, personId).emit('drive-granted');
  }
  for (const personId of request.asked) toPerson(ctx, roomId, personId).emit('drive-requested', questionOf(request));
}

/** Control has changed hands: who waits for what is free now gets it, and the others are asked for anew. */
function renewRequests(ctx: ServerContext, roomId: string): void {
  for (const request of requestsIn(ctx, roomId)) {
    if (inTheWay(ctx, request).length > 0) continue;
    setDriver(ctx, roomId, request.agentId, request.person.id);
    endRequest(ctx, request, 'drive-granted');
  }
  for (const request of requestsIn(ctx, roomId)) ask(ctx, request);
  for (const personId of peopleOnline(ctx, roomId)) {
    toPerson(ctx, roomId, personId).emit('drive-requests', requestsFor(ctx, roomId, personId));
  }
}

/** A page forgets what was asked when its connection goes. */
export function showRequests(ctx: ServerContext, { person, roomId, socket }: RoomConnection): void {
  const canManage = roomAccess(ctx.db, person, roomId)?.canManage;
  for (const request of requestsIn(ctx, roomId)) {
    if (canManage && request.person.id !== person.id) request.asked.add(person.id);
  }
  const requests = requestsFor(ctx, roomId, person.id);
  socket.emit('drive-requests', requests);
  if (requests.own) socket.emit('drive-request-pending', requests.own);
  for (const request of requests.asked) socket.emit('drive-requested', request);
}

/** Gives control at once where nobody is in the way, else asks those who can give it. */
export function requestDrive(
  ctx: ServerContext,
  { person, roomId, socket }: RoomConnection,
  agentId: string | null,
): void {
  const access = requireRoomRole(ctx.db, person, roomId, 'engage');
  requireActive(access);
  if (agentId !== null) seatOf(ctx.db, roomId, agentId);
  for (const earlier of requestsOf(ctx, roomId, person.id)) endRequest(ctx, earlier, 'drive-released');
  if (access.canManage) {
    setDriver(ctx, roomId, agentId, person.id);
    toPerson(ctx, roomId, person.id).emit('drive-granted');
  } else {
    const expire = () => {
      toPerson(ctx, roomId, person.id).emit('drive-request-expired');
      endRequest(ctx, request, 'drive-released');
      if (ctx.db.open) renewRequests(ctx, roomId);
    };
    const timer = setTimeout(expire, controlPatience(ctx).requestMs).unref();
    const request: OpenRequest = {
      id: newId('drv_'),
      roomId,
      agentId,
      person,
      socketId: socket.id,
      asked: new Set(),
      timer,
    };
    openRequests(ctx).add(request);
  }
  renewRequests(ctx, roomId);
}

/** Hands control to the person at that connection; the driver may, and whoever manages the room. */
export function grantDrive(
  ctx: ServerContext,
  { person, roomId }: RoomConnection,
  agentId: string | null,
  toSocketId: string,
): void {
  const { canManage } = requireRoomRole(ctx.db, person, roomId, 'read');
  if (agentId !== null) seatOf(ctx.db, roomId, agentId);
  if (!canManage && agentsMeant(ctx, roomId, agentId).some(({ driver_id }) => driver_id !== person.id)) {
    throw forbidden('Only who has control of the agent can hand it on.');
  }
  const connection = connectionsIn(ctx, roomId).find(({ socket }) => socket.id === toSocketId);
  const request = [...openRequests(ctx)].find((each) => each.socketId === toSocketId);
  const personId = connection?.person.id ?? request?.person.id;
  if (!personId) throw conflict('Whoever asked for control has left.');
  requireRoomRole(ctx.db, { id: personId }, roomId, 'engage');
  setDriver(ctx, roomId, agentId, personId);
  // By now they may wait for another agent.
  const answered = requestsOf(ctx, roomId, personId).filter(
    (each) => !agentId || [agentId, null].includes(each.agentId),
  );
  for (const request of answered) endRequest(ctx, request, 'drive-granted');
  if (answered.length === 0) toPerson(ctx, roomId, personId).emit('drive-granted');
  renewRequests(ctx, roomId);
}

export function releaseDrive(ctx: ServerContext, { person, roomId }: RoomConnection, agentId: string | null): void {
  for (const request of requestsOf(ctx, roomId, person.id)) endRequest(ctx, request, 'drive-released');
  for (const { id, driver_id } of agentsMeant(ctx, roomId, agentId)) {
    if (driver_id === person.id) updateSeat(ctx.db, id, { driver_id: null });
  }
  broadcastPeople(ctx, roomId);
  toPerson(ctx, roomId, person.id).emit('drive-released');
  renewRequests(ctx, roomId);
}

/** Takes from a person all that they control in the room or have asked for, and says whether they controlled anything. */
export function endControl(ctx: ServerContext, roomId: string, personId: string): boolean {
  const hadControl = endDriving(ctx.db, roomId, personId);
  afterCommit(ctx, () => {
    for (const request of requestsOf(ctx, roomId, personId)) endRequest(ctx, request, 'drive-released');
    renewRequests(ctx, roomId);
  });
  return hadControl;
}

/** Nobody drives a stopped agent or waits for it; without an agent that goes for all of the room. */
export function endControlOf(ctx: ServerContext, roomId: string, agentId: string | null): void {
  for (const { id } of agentsMeant(ctx, roomId, agentId)) updateSeat(ctx.db, id, { driver_id: null });
  broadcastPeople(ctx, roomId);
  afterCommit(ctx, () => {
    for (const request of requestsIn(ctx, roomId)) {
      if (agentId === null || request.agentId === agentId) endRequest(ctx, request, 'drive-released');
    }
    renewRequests(ctx, roomId);
  });
}

/** Somebody's last window is gone: what they asked for ends, and after a while their control does. */
export function awayFromControls(ctx: ServerContext, roomId: string, personId: string): void {
  if (peopleOnline(ctx, roomId).has(personId)) return;
  setTimeout(() => {
    if (!ctx.db.open || peopleOnline(ctx, roomId).has(personId)) return;
    if (endControl(ctx, roomId, personId)) broadcastPeople(ctx, roomId);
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
