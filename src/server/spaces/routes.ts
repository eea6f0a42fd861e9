import { spaceEndpoints } from '../../common/api/spaces';
import type { App, Person, ServerContext } from '../core/app';
import { serve } from '../core/serve';
import { requireActive, requireRoomRole } from '../rooms/room';
import { roomChannel, toChannel } from '../runs/messages';
import { changeSpace, createSpace, removeSpace, spacesOf } from './space';

export function spaceRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  /** Makes a manager's change and pushes the list to the room. */
  function manage<T>(person: Person, roomId: string, change: () => T): T {
    requireActive(requireRoomRole(db, person, roomId, 'manage'));
    const result = change();
    toChannel(ctx, roomChannel(roomId)).emit('spaces-updated', spacesOf(db, roomId));
    return result;
  }

  serve(api, spaceEndpoints, {
    'GET /rooms/:roomId/spaces': ({ person, params: { roomId } }) => {
      requireRoomRole(db, person, roomId, 'read');
      return { spaces: spacesOf(db, roomId) };
    },
    'POST /rooms/:roomId/spaces': ({ person, params: { roomId }, body }) =>
      manage(person, roomId, () => ({ space: createSpace(db, roomId, body.name) })),
    'PATCH /rooms/:roomId/spaces/:spaceId': ({ person, params: { roomId, spaceId }, body }) =>
      manage(person, roomId, () => ({ space: changeSpace(db, roomId, spaceId, body) })),
    'DELETE /rooms/:roomId/spaces/:spaceId': ({ person, params: { roomId, spaceId } }) =>
      manage(person, roomId, () => removeSpace(db, roomId, spaceId)),
  });
}
