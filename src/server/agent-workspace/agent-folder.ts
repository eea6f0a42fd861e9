import type { WorkerRequestName, WorkerRequests } from '../../common/worker';
import type { Person, ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { wakeHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import type { MachineRow } from '../machines/machine';
import { type RoomAccess, requireActive, requireRoomRole } from '../rooms/room';
import { type SeatRow, seatFolder, seatOf } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';

export interface AgentParams {
  roomId: string;
  agentId: string;
}

type FolderRequest = {
  [K in WorkerRequestName]: WorkerRequests[K]['payload'] extends { repoPath: string } ? K : never;
}[WorkerRequestName];

type WithoutFolder<Payload> = Payload extends unknown ? Omit<Payload, 'repoPath'> : never;

/** The folder in which an agent works, on whatever machine that is, for a person with these rights. */
export interface AgentFolder extends RoomAccess {
  seat: SeatRow;
  machine: MachineRow;
  ask<K extends FolderRequest>(
    name: K,
    payload: WithoutFolder<WorkerRequests[K]['payload']>,
  ): Promise<WorkerRequests[K]['result']>;
}

/**
 * The agent's folder for somebody who may look into it ("read") or act in it ("work"). That is a matter of the room:
 * who puts an agent there shares its folder with the room's people, on their own computer too.
 */
export function agentFolder(
  ctx: ServerContext,
  person: Person,
  { roomId, agentId }: AgentParams,
  action: 'read' | 'work',
): AgentFolder {
  const { db } = ctx;
  const access = requireRoomRole(db, person, roomId, action);
  if (action === 'work') requireActive(access);
  const seat = seatOf(db, roomId, agentId);
  const path = seatFolder(seat);
  if (!path) throw conflict(`${seat.label} has no folder.`);
  const machine = seatMachine(db, seat, access.room);
  return {
    ...access,
    seat,
    machine,
    async ask(name, payload) {
      if (seat.runtime === 'cloud') await wakeHosted(ctx, seat, access.room.org_id);
      return machineLink(ctx).request(machine.id, name, { ...payload, repoPath: path } as never);
    },
  };
}
