import type { Workshop } from '../core/app';
import { conflict, forbidden } from '../core/failure';
import { perServer } from '../core/per-server';
import { tellRoom } from '../runs/messages';
import type { RoomConnection } from './connections';
import { connectionsIn, peopleOnline, tellPeople } from './people';
import { personInRoom, requireRoomRole } from './room';
import { seatOf, seatsOf } from './seat';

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
const agentsMeant = ({ db }: Workshop, roomId: string, agentId: string | null) =>
  agentId === null ? seatsOf(db, roomId) : [seatOf(db, roomId, agentId)];

function setDriver(shop: Workshop, roomId: string, agentId: string | null, personId: string | null): void {
  const set = shop.db.prepare('UPDATE seats SET driver_id = ? WHERE id = ?');
  for (const { id } of agentsMeant(shop, roomId, agentId)) set.run(personId, id);
  tellPeople(shop, roomId);
}

function endRequest(shop: Workshop, request: OpenRequest, event: 'drive-granted' | 'drive-released'): void {
  clearTimeout(request.timer);
  openRequests(shop).delete(request);
  const heard = event === 'drive-granted' ? [request.personId, ...request.asked] : [request.personId];
  for (const personId of new Set(heard)) tellRoom(shop, personInRoom(request.roomId, personId)).emit(event);
}

const requestsOf = (shop: Workshop, roomId: string, personId: string) =>
  [...openRequests(shop)].filter((request) => request.roomId === roomId && request.personId === personId);

/** Gives control at once where nobody is in the way, else asks those who can give it. */
export function requestDrive(shop: Workshop, { person, roomId, socket }: RoomConnection, agentId: string | null): void {
  const { canManage } = requireRoomRole(shop.db, person, roomId, 'engage');
  const drivers = agentsMeant(shop, roomId, agentId).flatMap(({ driver_id }) =>
    driver_id && driver_id !== person.id ? [driver_id] : [],
  );
  for (const earlier of requestsOf(shop, roomId, person.id)) endRequest(shop, earlier, 'drive-released');
  if (drivers.length === 0 || canManage) {
    setDriver(shop, roomId, agentId, person.id);
    tellRoom(shop, personInRoom(roomId, person.id)).emit('drive-granted');
    return;
  }
  const managers = connectionsIn(shop, roomId).filter(
    (connection) => requireRoomRole(shop.db, connection.person, roomId, 'read').canManage,
  );
  const asked = new Set([...drivers, ...managers.map((connection) => connection.person.id)]);
  const request: OpenRequest = {
    roomId,
    agentId,
    personId: person.id,
    socketId: socket.id,
    asked,
    timer: setTimeout(() => endRequest(shop, request, 'drive-released'), controlPatience(shop).requestMs).unref(),
  };
  openRequests(shop).add(request);
  const about = agentId === null ? {} : { agentId };
  tellRoom(shop, personInRoom(roomId, person.id)).emit('drive-request-pending', about);
  for (const personId of asked) {
    tellRoom(shop, personInRoom(roomId, personId)).emit('drive-requested', {
      socketId: socket.id,
      ...about,
      name: person.name,
    });
  }
}

/** Hands control to the person at that connection; the driver may, and whoever manages the room. */
export function grantDrive(
  shop: Workshop,
  { person, roomId }: RoomConnection,
  agentId: string | null,
  toSocketId: string,
): void {
  const { canManage } = requireRoomRole(shop.db, person, roomId, 'read');
  if (!canManage && agentsMeant(shop, roomId, agentId).some(({ driver_id }) => driver_id !== person.id)) {
    throw forbidden('Only who has control of the agent can hand it on.');
  }
  const connection = connectionsIn(shop, roomId).find(({ socket }) => socket.id === toSocketId);
  const request = [...openRequests(shop)].find((each) => each.socketId === toSocketId);
  const personId = connection?.person.id ?? request?.personId;
  if (!personId) throw conflict('Whoever asked for control has left.');
  requireRoomRole(shop.db, { id: personId }, roomId, 'engage');
  setDriver(shop, roomId, agentId, personId);
  const answered = requestsOf(shop, roomId, personId);
  for (const request of answered) endRequest(shop, request, 'drive-granted');
  if (answered.length === 0) tellRoom(shop, personInRoom(roomId, personId)).emit('drive-granted');
}

export function releaseDrive(shop: Workshop, { person, roomId }: RoomConnection, agentId: string | null): void {
  for (const request of requestsOf(shop, roomId, person.id)) endRequest(shop, request, 'drive-released');
  const free = shop.db.prepare('UPDATE seats SET driver_id = NULL WHERE id = ? AND driver_id = ?');
  for (const { id } of agentsMeant(shop, roomId, agentId)) free.run(id, person.id);
  tellPeople(shop, roomId);
  tellRoom(shop, personInRoom(roomId, person.id)).emit('drive-released');
}

/** Somebody's last window is gone: what they asked for ends, and after a while their control does. */
export function awayFromControls(shop: Workshop, roomId: string, personId: string): void {
  if (peopleOnline(shop, roomId).has(personId)) return;
  setTimeout(() => {
    if (!shop.db.open || peopleOnline(shop, roomId).has(personId)) return;
    for (const request of requestsOf(shop, roomId, personId)) endRequest(shop, request, 'drive-released');
    const { changes } = shop.db
      .prepare('UPDATE seats SET driver_id = NULL WHERE room_id = ? AND driver_id = ?')
      .run(roomId, personId);
    if (changes > 0) tellPeople(shop, roomId);
  }, controlPatience(shop).awayMs).unref();
}

/** After a restart nobody is there yet: whoever had control gets the same time to come back. */
export function watchAbsentDrivers(shop: Workshop): void {
  const drivers = shop.db
    .prepare<[], { room_id: string; driver_id: string }>(
      'SELECT DISTINCT room_id, driver_id FROM seats WHERE driver_id IS NOT NULL',
    )
    .all();
  for (const { room_id, driver_id } of drivers) awayFromControls(shop, room_id, driver_id);
}
