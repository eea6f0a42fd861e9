import type { Feature } from '../core/app';
import { onRoomConnection } from '../rooms/connections';
import { dmChannel } from './direct-message';
import { dmRoutes } from './routes';
import { dmMigrations } from './schema';

/** Direct messages between two members of a team. No other feature reads these tables: they are those two people's alone. */
export const dms: Feature = {
  name: 'dms',
  migrations: dmMigrations,
  register(api, ctx) {
    dmRoutes(api, ctx);
    onRoomConnection(ctx, ({ socket, person }) => void socket.join(dmChannel(person.id)));
  },
};
