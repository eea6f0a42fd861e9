/*
 * Edits a backend, a model and a machine together as one draft, kept in local state and started
 * from `initial`. The agent picker replaces the backend and the model, the target picker the
 * machine, and each keeps the other's part. The backends and machines loaded for `orgId` feed the
 * pickers and also decide whether the chosen pair can run. Nothing reaches the caller until the
 * save button hands the whole draft to `onSave`; an error from that is shown ahead of one from
 * loading the backends.
 */
import { type ReactNode, useState } from 'react';
import type { AgentBackendKind } from '../../../common/worker';
import { Button } from '../../kit/button';
import { StatusLine } from '../../kit/settings/status-line';
import { useAction } from '../../lib/use-action';
import { AgentBackendPicker } from './agent-backend-picker';
import { parseCloudBackend } from './agent-backends';
import { machineHasBackend } from './machines';
import { RunTargetPicker } from './run-target-picker';
import { useCloudBackends } from './use-cloud-backends';
import { useRunMachines } from './use-machines';

export interface RunPlace {
  backend: AgentBackendKind;
  modelId: string;
  /** Null is the cloud. */
  machineId: string | null;
}

interface Props {
  orgId?: string;
  initial: RunPlace;
  agentLabel: string;
  targetLabel?: string;
  /** Saving also does something when the place stays as it was. */
  canSaveUnchanged?: boolean;
  action?: string;
  onCancel: () => void;
  /**
   * The button shows that it is busy, and reads "Saving…", while this promise is pending.
   */
  onSave: (place: RunPlace) => Promise<void>;
  /** Above the buttons. */
  children?: ReactNode;
}

/** Changes who does a piece of background work, and where. */
export function RunPlaceForm(props: Props) {
  const { orgId, initial, agentLabel, targetLabel, canSaveUnchanged, action = 'Save', onCancel, onSave } = props;
  const backends = useCloudBackends(orgId);
  const machines = useRunMachines(orgId);
  // `initial` is read on the first render only: a later value doesn't reset the draft, though
  // isUnchanged below compares with the new one.
  const [place, setPlace] = useState(initial);
  const { run, pending, error } = useAction(null, "Couldn't change the agent");
  const { backend, modelId, machineId } = place;

  const isUnchanged = backend === initial.backend && modelId === initial.modelId && machineId === initial.machineId;
  // Only a known obstacle blocks saving. While the lists load this is undefined, and a machine
  // that isn't listed gives false, so neither disables the button. For a machine just the tool
  // counts here, not whether it is online; for the cloud, the option must be ready.
  const cannotRun = machineId
    ? machines?.some((machine) => machine.id === machineId && !machineHasBackend(machine, backend))
    : backends.options?.some((option) => option.backend === backend && !option.ready);
  return (
    <div className="flex flex-col gap-3">
      <AgentBackendPicker
        label={agentLabel}
        options={backends.options}
        value={place}
        onMachine={machineId !== null}
        machine={machines?.find(({ id }) => id === machineId)}
        onChange={(agent) => setPlace({ ...agent, backend: parseCloudBackend(agent.backend) ?? backend, machineId })}
      />
      <RunTargetPicker
        label={targetLabel}
        machines={machines}
        backend={backend}
        value={machineId}
        onChange={(machineId) => setPlace({ ...place, machineId })}
      />
      {props.children}
      <StatusLine error={error || backends.error} />
      <div className="flex justify-end gap-2">
        <Button onClick={onCancel}>Cancel</Button>
        <Button
          variant="primary"
          busy={pending}
          disabled={(isUnchanged && !canSaveUnchanged) || cannotRun}
          onClick={() => run(() => onSave(place))}
        >
          {pending ? 'Saving…' : action}
        </Button>
      </div>
    </div>
  );
}
