import type { z } from 'zod';
import type { NothingLeft } from '../../common/api/endpoint';
import type { newRoom } from '../../common/api/rooms';
import type { Person, ServerContext } from '../core/app';
import { newId } from '../core/secrets';
import { afterCommit, transaction } from '../core/transaction';
import { roomChannel, toChannel } from '../runs/messages';
import { workspaceOf } from '../workspaces/workspace-of';
import { joinRoom, putOut } from './people';
import { insertRoom, type RoomAccess, type RoomRow, roomIdsIn, updateRoom } from './room';

/** Makes a room with the person as its host, and gives its id. */
export function createRoom(ctx: ServerContext, person: Person, wanted: z.output<typeof newRoom>): string {
  const { db } = ctx;
  const { orgId, name, visibility, controlMode: control_mode, approvalMode: approval_mode, ...unstored } = wanted;
  unstored satisfies NothingLeft;
  const workspace = workspaceOf(db, person, orgId);
  const id = newId('room_');
  transaction(ctx, () => {
    insertRoom(db, {
      id,
      org_id: workspace.id,
      owner_id: person.id,
      name,
      visibility: workspace.isPersonal ? 'private' : (visibility ?? 'team'),
      control_mode,
      approval_mode,
    });
    db.prepare(
      "INSERT INTO room_members (room_id, person_id, role, invited, joined_at) VALUES (?, ?, 'owner', 0, ?)",
    ).run(id, person.id, Date.now());
  });
  return id;
}

/** Sets a stopped room going again. */
export function wakeRoom(ctx: ServerContext, { id, status }: Pick<RoomRow, 'id' | 'status'>): void {
  if (status !== 'stopped') return;
  updateRoom(ctx.db, id, { status: 'active' });
  afterCommit(ctx, () => toChannel(ctx, roomChannel(id)).emit('room-status', 'active'));
}

/** Puts the person on the room's roster. One that they have chosen goes on. */
export function openRoom(ctx: ServerContext, person: Person, { room, hasJoined }: RoomAccess, isChosen: boolean): void {
  if (isChosen) wakeRoom(ctx, room);
  if (!hasJoined) joinRoom(ctx, person.id, room.id);
}

/** The rooms themselves go with their workspace; their connections don't. */
export function endWorkspaceRooms(ctx: ServerContext, orgId: string): void {
  for (const id of roomIdsIn(ctx.db, orgId)) putOut(ctx, id, null, 'This workspace was deleted');
}
