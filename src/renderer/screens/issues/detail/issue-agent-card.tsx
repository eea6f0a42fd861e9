import { Cloud } from 'lucide-react';
import { useState } from 'react';
import { canChangeIssueAgent, type Issue } from '../../../../common/issues';
import { Button } from '../../../kit/button';
import { Panel } from '../../../kit/panel';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import { MachineAvatar } from '../../../widgets/machines/machine-avatar';
import { machineStatus } from '../../../widgets/machines/machine-ui';
import { type RunPlace, RunPlaceForm } from '../../../widgets/machines/run-place-form';
import { useRunMachines } from '../../../widgets/machines/use-machines';

const MACHINES_POLL_MS = 30_000;

interface Props {
  issue: Issue;
  onChange: (choice: RunPlace) => Promise<void>;
}

/** Who works on the issue, and where. */
export function IssueAgentCard({ issue, onChange }: Props) {
  const [isEditing, setEditing] = useState(false);
  const current = {
    backend: issue.backend || 'cursor',
    modelId: issue.modelId || 'auto',
    machineId: issue.machineId ?? null,
  };
  const save = async (choice: RunPlace) => {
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
        <RunPlaceForm
          orgId={issue.orgId}
          initial={current}
          agentLabel="Who works on it"
          onCancel={() => setEditing(false)}
          onSave={save}
        />
      ) : (
        <div className="flex flex-wrap items-center gap-x-3 gap-y-2 text-sm text-muted">
          <AgentBadge backend={current.backend} modelId={current.modelId} />
          <span className="flex min-w-0 items-center gap-1.5">
            {issue.machineId ? (
              <OnMachine issue={issue} machineId={issue.machineId} />
            ) : (
              <>
                <Cloud size={14} />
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
