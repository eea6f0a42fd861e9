/*
 * Works out who will run a new automation by laying the person's picks over defaults taken from
 * the cloud backends, machines and rooms that load on their own schedule. Each render derives
 * everything afresh from `picks` and the lists, and nothing is stored here, so changes go out
 * through `onPick` and come back as new picks. The form shows the derived values, and `input()`
 * turns them into request fields once `problem()` finds nothing to object to.
 */
import type { AutomationInput } from '../../../../common/api/automations';
import type { AgentBackendKind } from '../../../../common/worker';
import { useRunTargets } from '../../../widgets/automations/use-run-targets';
import { cloudBackendName, pickReadyBackend } from '../../../widgets/machines/agent-backends';
import { machineForLackOfCloud, onceStartIsKnown } from '../../../widgets/machines/machine-choice';
import { machineHasBackend, outdatedTool } from '../../../widgets/machines/machines';
import { useCloudBackends } from '../../../widgets/machines/use-cloud-backends';
import { useRunMachines } from '../../../widgets/machines/use-machines';
import type { FreshAgent } from '../form/fresh-agent-fields';

/** What the person has picked. The lists only fill the gaps, however late they arrive. */
export interface RunnerPicks extends Partial<FreshAgent> {
  kind: 'room' | 'fresh';
  roomId?: string;
  roomAgentId?: string;
}

export type Runner = ReturnType<typeof useRunner>;

/** Who does the work of a new automation. */
export function useRunner(
  orgId: string | undefined,
  picks: RunnerPicks,
  onPick: (patch: Partial<RunnerPicks>) => void,
) {
  const backends = useCloudBackends(orgId);
  const machines = useRunMachines(orgId);
  const options = onceStartIsKnown(backends.options, machines);
  const rooms = useRunTargets(orgId);

  const ready = pickReadyBackend(options);
  const local = machineForLackOfCloud(options, machines);
  // For `machineId`, undefined means nothing was picked and null is a pick in itself: no machine.
  // That is why it isn't filled with `??` like the other two: with a local default of `m1`,
  // undefined gives `m1` but null stays null.
  const fresh: FreshAgent = {
    backend: picks.backend ?? local?.agent.backend ?? ready?.backend ?? 'cursor',
    modelId: picks.modelId ?? local?.agent.modelId ?? ready?.defaultModel ?? 'auto',
    machineId: picks.machineId === undefined ? (local?.machineId ?? null) : picks.machineId,
  };
  // Once one is picked, no other takes its place because it is gone.
  const room = picks.roomId ? rooms.data?.find(({ id }) => id === picks.roomId) : rooms.data?.[0];
  // Searched only within the resolved room, so an agent id left over from another room gives
  // undefined and `problem()` asks for a new choice.
  const seat = picks.roomAgentId ? room?.agents.find(({ id }) => id === picks.roomAgentId) : room?.agents[0];

  // An empty string means the runner can do the work.
  const problem = (): string => {
    if (picks.kind === 'room') return seat ? '' : 'Choose the room and the agent that should run it.';
    const option = options?.find(({ backend }) => backend === fresh.backend);
    if (!option) return 'Choose an agent for this automation.';
    if (!fresh.machineId) return option.ready ? '' : option.reason || 'That agent is not set up yet.';
    // While the machine list is still missing, a picked machine can't be judged, so it passes.
    if (!machines) return '';
    const machine = machines.find(({ id }) => id === fresh.machineId);
    if (!machine) return 'That machine is no longer available.';
    if (machineHasBackend(machine, fresh.backend)) return '';
    return (
      outdatedTool(machine, fresh.backend) || `${cloudBackendName(fresh.backend)} is not installed on ${machine.name}.`
    );
  };

  return {
    kind: picks.kind,
    pick: onPick,
    options,
    optionsError: backends.error,
    machines,
    rooms,
    fresh,
    room,
    seat,
    /** False until the agents that could do it are known. */
    isKnown: (picks.kind === 'room' ? rooms.data : options) !== null,
    /** Throws a sentence when that runner can't do the work. */
    input(): Pick<AutomationInput, 'backend' | 'modelId' | 'machineId' | 'roomId' | 'roomAgentId'> {
      const sentence = problem();
      if (sentence) throw new Error(sentence);
      const agent = { ...fresh, backend: fresh.backend as AgentBackendKind };
      // The assertions hold because `problem()` returns an empty string for a room only if `seat`
      // exists, and a seat is found only through a room.
      return picks.kind === 'room' ? { ...agent, machineId: null, roomId: room!.id, roomAgentId: seat!.id } : agent;
    },
  };
}
