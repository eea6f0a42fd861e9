import type { RoomListItem, RoomSeat } from '../../common/rooms';

/** A live room as the list has it, without agents or people. */
export const listedRoom = (id: string, fields: Partial<RoomListItem> = {}): RoomListItem => ({
  id,
  name: id,
  status: 'active',
  visibility: 'team',
  createdAt: 1,
  participantCount: 0,
  memberCount: 0,
  memberPreview: [],
  myCanManage: false,
  agentRuntimes: [],
  agentAuthModes: [],
  agentBackends: [],
  seats: [],
  workingAgents: 0,
  pendingApprovals: 0,
  ...fields,
});

export const workingSeat = (agentId: string, userId?: string): RoomSeat => ({
  agentId,
  agentLabel: `Agent ${agentId}`,
  working: true,
  userId,
  name: userId ?? '',
  backend: 'codex',
});
