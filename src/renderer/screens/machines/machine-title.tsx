/*
 * Puts a machine's name and badges in one wrapping row. Those who can manage the machine get the
 * name editor, others plain text, and the id is added to the new name on its way to onRename.
 */
import type { Machine } from '../../../common/workspaces';
import { Badge } from '../../kit/badge';
import { cn } from '../../lib/cn';
import { MachineNameEditor } from './machine-name-editor';
import { TeamBadge } from './team-marks';

/**
 * A rejection leaves the editor open with its message.
 */
export type RenameMachine = (id: string, name: string) => Promise<void>;

interface Props {
  machine: Machine;
  isThisComputer: boolean;
  onRename: RenameMachine;
  nameClassName: string;
  teamTooltip?: string;
}

/** A machine's name, editable for whoever manages it, and its badges. */
export function MachineTitle({ machine, isThisComputer, onRename, nameClassName, teamTooltip }: Props) {
  const { id, name, canManage, kind, isOutdated } = machine;
  // The group called name is what the editor's pencil watches for hovering. The right padding is
  // the room the pencil's negative margin of the same size pulls it into, so change both together.
  return (
    <div className={cn('group/name flex min-w-0 flex-wrap items-center gap-x-1.5 gap-y-0.5', canManage && 'pr-8.5')}>
      {canManage ? (
        <MachineNameEditor name={name} onRename={(next) => onRename(id, next)} className={nameClassName} />
      ) : (
        <span title={name} className={`truncate ${nameClassName}`}>
          {name}
        </span>
      )}
      {kind === 'team' && <TeamBadge title={teamTooltip} />}
      {isThisComputer && <Badge tone="accent">This computer</Badge>}
      {isOutdated && <Badge tone="warning">Nuvra is out of date</Badge>}
    </div>
  );
}
