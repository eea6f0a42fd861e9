import type { RoomInstantState } from '../../../../common/hosted-apps';
import { fetchRoomInstant } from '../../../api/integrations';
import { type Resource, useResource } from '../../../lib/resource';

/** The hosted apps of a room, for the composer's chips and its menu alike. */
export const useRoomInstant = (room: { orgId: string; roomId: string } | null): Resource<RoomInstantState> =>
  useResource(room && `${room.orgId}/${room.roomId}`, () => fetchRoomInstant(room!.orgId, room!.roomId));
