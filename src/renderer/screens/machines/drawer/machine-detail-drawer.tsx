import { X } from 'lucide-react';
import type { Machine } from '../../../../common/workspaces';
import { forgetMachine } from '../../../api/machines';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { Modal } from '../../../kit/modal';
import { StatusLine } from '../../../kit/settings/status-line';
import { useConfirm } from '../../../kit/use-confirm';
import { cn } from '../../../lib/cn';
import { useAction } from '../../../lib/use-action';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { machineStatus, STATUS_TEXT, statusLine } from '../../../widgets/machines/machine-ui';
import { MachineTitle, type RenameMachine } from '../machine-title';
import { AgentTools, MachineFacts, Resources, Storage } from './machine-report';
import { MachineSettingsSection } from './machine-settings-section';
import { RunningNow } from './running-now';
import { Section } from './section';
import { isServerOrTeam } from './settings-draft';
import { UpdateAdvice } from './update-advice';

interface Props {
  machine: Machine;
  isThisComputer: boolean;
  onClose: () => void;
  onRename: RenameMachine;
  onRemoved: () => void;
  onUpdated: (machine: Machine) => void;
}

export function MachineDetailDrawer({ machine, isThisComputer, onClose, onRename, onRemoved, onUpdated }: Props) {
  const status = machineStatus(machine);
  return (
    <Modal
      open
      onClose={onClose}
      label={machine.name}
      className="inset-y-0 right-0 flex w-[min(460px,calc(100vw-32px))] flex-col border-l"
    >
      <header className="flex items-center gap-4 border-b border-line p-5 pr-12">
        <IconButton icon={X} label="Close" tooltip="" onClick={onClose} className="absolute top-3.5 right-3.5" />
        <MachineAvatar seed={machine.id} os={machine.os} status={status} size={76} />
        <div className="min-w-0 flex-1">
          <MachineTitle
            machine={machine}
            isThisComputer={isThisComputer}
            onRename={onRename}
            nameClassName="text-lg font-semibold"
          />
          <p className={cn('mt-1 text-sm', STATUS_TEXT[status])}>{statusLine(machine)}</p>
        </div>
      </header>
      <div className="relative min-h-0 flex-1 overflow-y-auto">
        <div className="flex flex-col gap-4 px-5 py-4">
          {machine.isOutdated && <UpdateAdvice machine={machine} />}
          <MachineFacts machine={machine} />
        </div>
        <Section title="Agent CLIs">
          <AgentTools machine={machine} />
        </Section>
        <Section title="Storage">
          <Storage machine={machine} />
        </Section>
        <Section title="Resources">
          <Resources machine={machine} />
        </Section>
        <Section title="Running now">
          <RunningNow machine={machine} />
        </Section>
        {machine.canManage && (
          <Section title="Settings">
            <MachineSettingsSection machine={machine} onSaved={onUpdated} />
          </Section>
        )}
        {machine.canManage && (isServerOrTeam(machine) || !machine.online) && (
          <Removal machine={machine} onRemoved={onRemoved} />
        )}
      </div>
    </Modal>
  );
}

const REVOKE = {
  verb: 'Revoke',
  busy: 'Revoking…',
  text: 'Disconnect it and invalidate its credential. Sessions pinned to it stop running here.',
  consequence: 'It disconnects now and needs a new setup token to come back.',
};
const REMOVE = {
  verb: 'Remove',
  busy: 'Removing…',
  text: "Forget this machine. If its worker connects again it's added back.",
  consequence: 'It reappears if its worker connects again.',
};

function Removal({ machine, onRemoved }: Pick<Props, 'machine' | 'onRemoved'>) {
  const { verb, busy, text, consequence } = isServerOrTeam(machine) ? REVOKE : REMOVE;
  const { ask } = useConfirm();
  const { run, pending, error } = useAction(machine.id, 'Failed to remove machine');

  async function remove() {
    if (!(await ask({ title: `${verb} ${machine.name}?`, text: consequence, action: verb, danger: true }))) return;
    await run(() => forgetMachine(machine.id), onRemoved);
  }

  return (
    <Section title={verb}>
      <div className="flex items-center gap-4">
        <p className="flex-1 text-sm text-muted">{text}</p>
        <Button variant="danger" busy={pending} onClick={remove}>
          {pending ? busy : verb}
        </Button>
      </div>
      <StatusLine error={error} />
    </Section>
  );
}
