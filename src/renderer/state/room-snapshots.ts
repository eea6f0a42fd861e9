import { isFeatureAgent } from '../../common/message-kinds';
import type { RoomInfo, RoomListItem } from '../../common/rooms';

export interface RoomSnapshotInfo extends RoomInfo {
  /** Made from a list record, which names neither the person's role nor the room's rules. */
  isProvisional?: true;
  /** How many agents a list record last named, without the integrator. Whole records don't say. */
  agentCount?: number;
}

/** The last record seen of each room, so that a room shows its name and settings before the server has answered. */
const snapshots = new Map<string, RoomSnapshotInfo>();

const UNKNOWN = {
  isProvisional: true,
  ownerId: '',
  myRole: 'editor',
  runtime: 'local',
  modelId: '',
  controlMode: 'open',
  approvalMode: 'off',
  slackNotifyConfigured: false,
} as const;

/** A whole record with what only lists tell; a list record laid over the fuller one, where there is one. */
export function asRoomInfo(room: RoomSnapshotInfo | RoomListItem, fuller?: RoomSnapshotInfo): RoomSnapshotInfo {
  if (!('seats' in room)) return 'agentCount' in room ? room : { ...room, agentCount: fuller?.agentCount };
  const { id, name, status, visibility, createdAt, orgId, orgName, myCanManage, agentRuntimes } = room;
  const base = fuller ?? UNKNOWN;
  return {
    ...base,
    id,
    name,
    status,
    visibility,
    createdAt,
    orgId,
    orgName,
    myCanManage,
    agentRuntimes,
    agentCount: room.seats.filter(isFeatureAgent).length,
    modelId: room.modelId ?? base.modelId,
    repoUrl: room.repoUrl ?? fuller?.repoUrl,
    repoPath: room.repoPath ?? fuller?.repoPath,
    prUrl: room.prUrl ?? fuller?.prUrl,
  };
}

export function rememberRoomSnapshot(room: RoomInfo | RoomListItem | null | undefined): void {
  if (room?.id) snapshots.set(room.id, asRoomInfo(room, snapshots.get(room.id)));
}

export function rememberRoomSnapshots(rooms: readonly (RoomInfo | RoomListItem)[] | null | undefined): void {
  for (const room of rooms ?? []) rememberRoomSnapshot(room);
}

export const getRoomSnapshot = (roomId: string | null | undefined): RoomSnapshotInfo | null =>
  (roomId && snapshots.get(roomId)) || null;

/** For another person at the same computer: nobody sees the rooms of the one before. */
export const clearRoomSnapshots = (): void => snapshots.clear();
