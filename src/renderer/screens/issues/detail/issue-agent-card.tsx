import { Cloud } from 'lucide-react';
import { useState } from 'react';
import { canChangeIssueAgent, type Issue } from '../../../../common/issues';
import type { AgentBackendKind } from '../../../../common/worker';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { StatusLine } from '../../../kit/settings/status-line';
import { useAction } from '../../../lib/use-action';
import { AgentBackendPicker } from '../../../widgets/machines/agent-backend-picker';
import { parseCloudBackend } from '../../../widgets/machines/agent-backends';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { machineStatus } from '../../../widgets/machines/machine-ui';
import { machineHasBackend } from '../../../widgets/machines/machines';
import { RunTargetPicker } from '../../../widgets/machines/run-target-picker';
import { useCloudBackends } from '../../../widgets/machines/use-cloud-backends';
import { useRunMachines } from '../../../widgets/machines/use-machines';

const MACHINES_POLL_MS = 30_000;

export interface IssueAgentChoice {
  backend: AgentBackendKind;
  modelId: string;
  /** Null is the cloud. */
  machineId: string | null;
}

interface Props {
  issue: Issue;
  onChange: (choice: IssueAgentChoice) => Promise<void>;
}

/** Who works on the issue, and where. */
export function IssueAgentCard({ issue, onChange }: Props) {
  const [isEditing, setEditing] = useState(false);
  const current = {
    backend: issue.backend || 'cursor',
    modelId: issue.modelId || 'auto',
    machineId: issue.machineId ?? null,
  };
  const save = async (choice: IssueAgentChoice) => {
    await onChange(choice);
    setEditing(false);
  };
  return (
    <Panel className="@container flex flex-col gap-2 px-4 py-3">
      <div className="flex items-center justify-between">
        <h2 className="font-medium text-ink">Agent</h2>
        {!isEditing && canChangeIssueAgent(issue.status) && (
          <Button size="sm" variant="ghost" className="-my-1 -mr-2" onClick={() => setEditing(true)}>
            Change
          </Button>
        )}
      </div>
      {isEditing ? (
        <AgentEditor orgId={issue.orgId} initial={current} onCancel={() => setEditing(false)} onSave={save} />
      ) : (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2 text-sm text-muted">
          <AgentBadge backend={current.backend} modelId={current.modelId} />
          <span className="flex min-w-0 items-center gap-1.5">
            {issue.machineId ? (
              <OnMachine issue={issue} machineId={issue.machineId} />
            ) : (
              <>
                <Cloud size={14} strokeWidth={1.75} aria-hidden />
                in the cloud
              </>
            )}
          </span>
        </div>
      )}
      {issue.status === 'running' && (
        <p className="text-sm text-muted">The agent can be changed once this run finishes.</p>
      )}
    </Panel>
  );
}

function OnMachine({ issue, machineId }: { issue: Issue; machineId: string }) {
  const machine = useRunMachines(issue.orgId, MACHINES_POLL_MS)?.find(({ id }) => id === machineId);
  const status = machine ? machineStatus(machine) : 'offline';
  return (
    <>
      <MachineAvatar seed={machineId} os={machine?.os ?? 'linux'} status={status} size={20} />
      <span className="truncate">
        on {machine?.name || issue.machineName || 'a machine'}
        {machine?.online === false && ' · offline'}
      </span>
    </>
  );
}

interface EditorProps {
  orgId?: string;
  initial: IssueAgentChoice;
  onCancel: () => void;
  onSave: (choice: IssueAgentChoice) => Promise<void>;
}

function AgentEditor({ orgId, initial, onCancel, onSave }: EditorProps) {
  const backends = useCloudBackends(orgId);
  const machines = useRunMachines(orgId);
  const [choice, setChoice] = useState(initial);
  const { run, pending, error } = useAction(null, "Couldn't change the agent");
  const { backend, modelId, machineId } = choice;

  const isUnchanged = backend === initial.backend && modelId === initial.modelId && machineId === initial.machineId;
  const cannotRun = machineId
    ? machines?.some((machine) => machine.id === machineId && !machineHasBackend(machine, backend))
    : backends.options?.some((option) => option.backend === backend && !option.ready);
  return (
    <div className="flex flex-col gap-3">
      <AgentBackendPicker
        label="Who works on it"
        options={backends.options}
        value={choice}
        onMachine={machineId !== null}
        machine={machines?.find(({ id }) => id === machineId)}
        onChange={(agent) => setChoice({ ...agent, backend: parseCloudBackend(agent.backend) ?? backend, machineId })}
      />
      <RunTargetPicker
        machines={machines}
        backend={backend}
        value={machineId}
        onChange={(machineId) => setChoice({ ...choice, machineId })}
      />
      <StatusLine error={error || backends.error} />
      <div className="flex justify-end gap-2">
        <Button onClick={onCancel}>Cancel</Button>
        <Button
          variant="primary"
          busy={pending}
          disabled={isUnchanged || cannotRun}
          onClick={() => run(() => onSave(choice))}
        >
          {pending ? 'Saving…' : 'Save'}
        </Button>
      </div>
    </div>
  );
}
