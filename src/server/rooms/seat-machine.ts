import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { type MachineRow, machineById } from '../machines/machine';
import { type RoomRow, roomAccess } from './room';
import type { SeatRow } from './seat';

/**
 * The machine of an agent. The room may use it as long as it is the workspace's, or belongs to somebody who may open
 * the room: who leaves takes their computer along.
 */
export function seatMachine(db: Database, seat: SeatRow, room: RoomRow): MachineRow {
  const machine = seat.machine_id ? machineById(db, seat.machine_id) : undefined;
  if (!machine) throw conflict(`${seat.label}’s machine was removed. Add the agent again on another one.`);
  const isOurs = machine.org_id ? machine.org_id === room.org_id : roomAccess(db, { id: machine.person_id }, room.id);
  if (!isOurs && !machine.hosted_agent) {
    throw conflict(`${seat.label} works on the computer of somebody who has left. Add the agent again on another one.`);
  }
  return machine;
}
