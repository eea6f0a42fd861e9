import type { Feature } from '../core/app';
import { onRoomConnection } from '../rooms/connections';
import { dmChannel } from './direct-message';
import { dmRoutes } from './routes';
import { dmMigrations, movedMigrations, unreadMigrations } from './schema';
import { unreadClock } from './unread-notice';

/** Stands before the others, which would refuse such data. */
export const movedDms: Feature = { name: 'moved-dms', migrations: movedMigrations, register() {} };

/** Direct messages between two members of a team. No other feature reads these tables: they are those two people's alone. */
export const dms: Feature = {
  name: 'dms',
  migrations: dmMigrations,
  register(api, ctx) {
    dmRoutes(api, ctx);
    onRoomConnection(ctx, ({ socket, person }) => void socket.join(dmChannel(person.id)));
  },
};

export const unreadDms: Feature = {
  name: 'unread-dms',
  migrations: unreadMigrations,
  register(_, ctx) {
    ctx.events.on('listening', () => unreadClock(ctx).plan());
  },
};
