import type { Family } from '../core/app';
import { serveRoomSockets } from './socket';

/** The live connection of a page to a room. */
export const roomSocket: Family = {
  name: 'room-socket',
  migrations: [],
  register: (_api, shop) => serveRoomSockets(shop),
};
