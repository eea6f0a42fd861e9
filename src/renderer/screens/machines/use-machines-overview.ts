import { useMemo } from 'react';
import type { MachinesOverview } from '../../../common/api/machines';
import type { Machine } from '../../../common/workspaces';
import { fetchMachinesOverview, renameMachine } from '../../api/machines';
import { useResource } from '../../lib/resource';
import { changeMachineLists, replacing } from '../../widgets/machines/use-machines';

const POLL_MS = 5000;

/** A workspace's machines and tokens. What the screen changes shows in the window's pickers at the same moment. */
export function useMachinesOverview(teamId: string | null) {
  const { data, error, reload, update } = useResource(teamId ?? 'personal', fetchMachinesOverview, { every: POLL_MS });

  const actions = useMemo(() => {
    const patch = (changes: (overview: MachinesOverview) => Partial<MachinesOverview>) =>
      update((overview) => overview && { ...overview, ...changes(overview) });
    const changeMachines = (change: (machines: Machine[]) => Machine[]) => {
      patch(({ machines }) => ({ machines: change(machines) }));
      changeMachineLists(change);
    };
    const replaceMachine = (machine: Machine) => changeMachines(replacing(machine));
    return {
      replaceMachine,
      rename: async (id: string, name: string) => replaceMachine(await renameMachine(id, name)),
      dropMachine: (id: string) => changeMachines((machines) => machines.filter((machine) => machine.id !== id)),
      dropToken: (id: string) => patch(({ tokens }) => ({ tokens: tokens.filter((token) => token.id !== id) })),
    };
  }, [update]);

  return { data, error, load: reload, ...actions };
}
