import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Machine } from '../../../../common/workspaces';
import { toolNames } from '../../../widgets/machines/agent-backends';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { TeamAvatar } from '../team-marks';

interface Props {
  orgId: string | null;
  orgName: string | null;
  canAddTeam: boolean;
  onApp: () => void;
  onStart: (kind: Machine['kind']) => void;
}

export function ChooseStep({ orgId, orgName, canAddTeam, onApp, onStart }: Props) {
  const whyNot = orgId
    ? 'Only workspace owners and admins can add team machines.'
    : 'Switch to a team workspace to add a shared machine.';
  return (
    <div className="-mt-2 flex flex-col gap-2">
      <p className="mb-2 text-ui text-muted">
        Any computer or VM with {toolNames('or')} can run agents for your sessions.
      </p>
      <OptionCard
        icon={<MachineAvatar seed="opt-laptop" os="darwin" size={44} />}
        title="Another computer"
        body="Install the Nuvra app and sign in — it connects itself."
        onClick={onApp}
      />
      <OptionCard
        icon={<MachineAvatar seed="opt-server" os="linux" size={44} />}
        title="Your server or VM"
        body="A machine on which only you can add agents. Connects with a one-time setup token."
        onClick={() => onStart('personal')}
      />
      <OptionCard
        icon={<TeamAvatar seed="opt-team" os="linux" size={44} />}
        title="Team machine"
        body={
          orgId
            ? `Shared with ${orgName || 'this workspace'}. You choose who can run agents on it.`
            : 'Shared with a team workspace.'
        }
        disabled={!canAddTeam}
        note={canAddTeam ? undefined : whyNot}
        onClick={() => onStart('team')}
      />
    </div>
  );
}

interface OptionProps {
  icon: ReactNode;
  title: string;
  body: string;
  onClick: () => void;
  disabled?: boolean;
  note?: string;
}

function OptionCard({ icon, title, body, onClick, disabled, note }: OptionProps) {
  return (
    <button
      type="button"
      disabled={disabled}
      onClick={onClick}
      className="group flex items-center gap-3 rounded-lg border border-line bg-page p-3 text-left transition-colors duration-(--time-hover) enabled:hover:border-line-strong disabled:cursor-not-allowed"
    >
      <span className="flex group-disabled:opacity-50">{icon}</span>
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="font-medium group-disabled:opacity-50">{title}</span>
        <span className="text-sm break-words text-muted group-disabled:opacity-50">{body}</span>
        {note && <span className="text-sm text-warning-text">{note}</span>}
      </span>
      <ChevronRight size={16} className="shrink-0 text-muted group-disabled:opacity-50" />
    </button>
  );
}
