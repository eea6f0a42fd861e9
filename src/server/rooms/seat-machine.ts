import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { type MachineRow, machineById, mayUseMachine } from '../machines/machine';
import { roleIn } from '../workspaces/workspace-of';
import { type RoomRow, roomAccess } from './room';
import { type SeatRow, seatsOf } from './seat';

/**
 * The machine of an agent. The room may use it as long as it is the workspace's, or belongs to somebody who may open
 * the room: who leaves takes their computer along. A team's machine also has to be open still to whoever put the agent
 * there, or to the room's host once they have left the workspace.
 */
export function seatMachine(db: Database, seat: SeatRow, room: RoomRow): MachineRow {
  const machine = seat.machine_id ? machineById(db, seat.machine_id) : undefined;
  if (!machine) throw conflict(`${seat.label}’s machine was removed. Add the agent again on another one.`);
  const isOurs = machine.org_id ? machine.org_id === room.org_id : roomAccess(db, { id: machine.person_id }, room.id);
  if (!isOurs && !machine.hosted_agent) {
    throw conflict(`${seat.label} works on the computer of somebody who has left. Add the agent again on another one.`);
  }
  if (
    machine.org_id &&
    !machine.hosted_agent &&
    !addersOf(db, seat, room).some((id) => mayUseMachine(db, id, machine))
  ) {
    throw conflict(`Whoever added ${seat.label} may no longer use its machine. Add the agent again.`);
  }
  return machine;
}

/** The integrator only follows the other agents to their machine. */
function addersOf(db: Database, seat: SeatRow, room: RoomRow): string[] {
  const seats = seat.kind === 'integrator' ? seatsOf(db, room.id) : [seat];
  return seats
    .filter(({ machine_id }) => machine_id === seat.machine_id)
    .map(({ created_by }) => (roleIn(db, room.org_id, created_by) ? created_by : room.owner_id));
}
