/*
 * Shows a machine's picture and name in a line of text and marks it when it is offline. The id
 * leads to the listed machine, whose data comes before the name passed in, and to whether agents
 * are paused on this computer.
 */
import { cn } from '../../lib/cn';
import { useAwayHere } from '../../state/worker-status';
import { MachineAvatar } from './machine-avatar';
import { machineStatus } from './machine-ui';
import { useMachineInfo } from './use-machine-info';

interface Props {
  machineId?: string;
  /** As the agent's record has it. */
  machineName?: string;
  size?: 'xs' | 'sm';
}

/** The machine that an agent runs on. One that the list lacks counts as online. */
export function MachineChip({ machineId, machineName, size = 'sm' }: Props) {
  // Both hooks must run before the early return below, since React needs the same hooks in the
  // same order on every render.
  const machine = useMachineInfo(machineId);
  const isPaused = useAwayHere(machineId) === 'paused';
  if (!machineId) return null;
  const name = machine?.name || machineName || 'Machine';
  const status = machine ? machineStatus(machine) : 'online';
  const isOffline = status === 'offline';
  // Used only when the status is offline; a pause on a machine that still counts as online changes
  // nothing here.
  const away = isPaused
    ? 'Local agents are paused on this computer'
    : `${name} is offline — open Nuvra on it or run the CLI`;
  return (
    <span title={isOffline ? away : `Runs on ${name}`} className="inline-flex min-w-0 items-center gap-1">
      <MachineAvatar
        seed={machineId}
        os={machine?.os || 'other'}
        status={status}
        size={size === 'xs' ? 14 : 16}
        className="shrink-0"
      />
      <span className={cn('truncate', isOffline && 'text-faint line-through')}>{name}</span>
      {isOffline && <span className="text-warning-text">{isPaused ? 'paused' : 'offline'}</span>}
    </span>
  );
}
