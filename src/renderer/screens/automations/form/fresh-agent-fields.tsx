import type { AgentBackendOption, Machine } from '../../../../common/workspaces';
import { type AgentBackendChoice, AgentBackendPicker } from '../../../widgets/machines/agent-backend-picker';
import { RunTargetPicker } from '../../../widgets/machines/run-target-picker';

export interface FreshAgent extends AgentBackendChoice {
  /** Null is the cloud. */
  machineId: string | null;
}

interface Props {
  options: AgentBackendOption[] | null;
  machines: Machine[] | null;
  value: FreshAgent;
  onChange: (patch: Partial<FreshAgent>) => void;
}

/** Which agent starts for each run, and where. */
export function FreshAgentFields({ options, machines, value, onChange }: Props) {
  return (
    <>
      <AgentBackendPicker
        options={options}
        value={value}
        onChange={onChange}
        onMachine={value.machineId !== null}
        machine={machines?.find(({ id }) => id === value.machineId)}
      />
      <RunTargetPicker
        machines={machines}
        backend={value.backend}
        value={value.machineId}
        cloudLine="Hosted agent"
        onChange={(machineId) => onChange({ machineId })}
      />
    </>
  );
}
