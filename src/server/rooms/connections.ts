import type { Socket } from 'socket.io';
import type { RoomClientEvents, RoomServerEvents } from '../../common/room-events';
import type { RoomRole } from '../../common/rooms';
import type { Person, Workshop } from '../core/app';
import { perServer } from '../core/per-server';

/** One window of a person in a room. */
export interface RoomConnection {
  socket: Socket<RoomClientEvents, RoomServerEvents>;
  person: Person;
  roomId: string;
  /** What the person is in the room at this moment; null once they are out. */
  role(): RoomRole | null;
}

type Connect = (connection: RoomConnection) => void;

export const roomSocketHandlers = perServer<Connect[]>(() => []);

/**
 * Lets a family listen to the room's connections. It is called in the connect event itself and must put its listeners
 * in place at once: what the page sent while it was offline arrives right after.
 */
export const onRoomConnection = (shop: Workshop, connect: Connect) => void roomSocketHandlers(shop).push(connect);
