import type { Database } from '../core/database';
import { forbidden } from '../core/failure';
import { type MachineRow, machineById, machineFor, mayOpenTerminal, mayUseMachine, ownerOf } from '../machines/machine';
import { seatsOf } from '../rooms/seat';

function whoMay(db: Database, machine: MachineRow): string {
  const name = machine.name ?? machine.hostname;
  if (machine.org_id) {
    return `${name} isn’t shared with you. The workspace’s owners and admins can open terminals on it, and can allow others to.`;
  }
  return `${name} is ${ownerOf(db, machine)?.name ?? 'somebody else'}’s own computer. Only they can open a terminal on it.`;
}

/** Fails with the reason. The room shows the machines of its agents, so only any other one counts as absent. */
export function requireMachineTerminal(db: Database, person: { id: string }, roomId: string, machineId: string): void {
  const machine = machineById(db, machineId);
  const isWithheld = machine && !machine.hosted_agent && !mayUseMachine(db, person.id, machine);
  if (isWithheld && seatsOf(db, roomId).some((seat) => seat.machine_id === machineId)) {
    throw forbidden(whoMay(db, machine));
  }
  if (!mayOpenTerminal(db, person.id, machineFor(db, person, machineId))) {
    throw forbidden('Terminals are switched off on this machine. Its owner or an admin can allow them.');
  }
}
