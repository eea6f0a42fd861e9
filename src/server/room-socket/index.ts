import type { Feature } from '../core/app';
import { serveRoomSockets } from './socket';

/** The live connection of a page to a room. */
export const roomSocket: Feature = {
  name: 'room-socket',
  migrations: [],
  register: (_api, ctx) => serveRoomSockets(ctx),
};
