/*
 * Draws the dashed panels that take the place of cards, one for a user's own machines and one for
 * those of a workspace. Neither holds state: they draw their props and leave the adding to onAdd.
 */
import { Plus } from 'lucide-react';
import { Button } from '../../kit/button';
import { MachineAvatar } from '../../widgets/machines/machine-avatar';
import { TeamAvatar } from './team-marks';

/**
 * Leaves the flex direction open: one panel adds flex-col, the other wraps as a row.
 */
const PANEL = 'flex animate-rise rounded-xl border border-dashed border-line-strong';

/**
 * The seeds are constants, as there is no machine to take an id from. The middle avatar is raised
 * above its neighbours, which the negative spacing pushes under its edges.
 */
export function MachinesEmptyState({ onAdd }: { onAdd: () => void }) {
  return (
    <div className={`${PANEL} flex-col items-center gap-4 px-6 py-10`}>
      <div className="flex items-center -space-x-3">
        <MachineAvatar seed="empty-server" os="linux" status="offline" size={64} className="translate-y-2 -rotate-8" />
        <MachineAvatar seed="empty-laptop" os="darwin" status="online" size={88} className="relative z-1" />
        <MachineAvatar seed="empty-monitor" os="win32" status="busy" size={64} className="translate-y-2 rotate-8" />
      </div>
      <h2 className="text-lg font-medium">No machines</h2>
      <Button icon={Plus} onClick={onAdd}>
        Add a machine
      </Button>
    </div>
  );
}

/**
 * Without canAdd the button is gone and the text names who can add instead.
 */
export function TeamEmptyState({ canAdd, orgName, onAdd }: { canAdd: boolean; orgName: string; onAdd: () => void }) {
  return (
    <div className={`${PANEL} flex-wrap items-center gap-4 p-5`}>
      <TeamAvatar seed={`team-empty-${orgName}`} os="linux" status="offline" size={52} />
      <div className="min-w-0 flex-1 basis-60">
        <p className="font-medium break-words">No shared machines in {orgName} yet</p>
        <p className="text-sm text-muted">
          {canAdd
            ? "Add a build server or VM the team can run agents on. You choose who can use it, and agents get the team's keys per run."
            : 'Workspace owners and admins can add shared build servers and VMs here.'}
        </p>
      </div>
      {canAdd && (
        <Button icon={Plus} onClick={onAdd}>
          Add team machine
        </Button>
      )}
    </div>
  );
}
