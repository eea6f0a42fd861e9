import { useCallback, useState } from 'react';
import type { MachineSetupGrant, MachineTokenRequest } from '../../../../common/api/machines';
import type { Machine } from '../../../../common/workspaces';
import { createMachineToken, fetchMachines, renameMachine } from '../../../api/machines';
import { usePoll } from '../../../lib/on-view';
import { useAnswersFor } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { changeMachineLists, replacing } from '../../../widgets/machines/use-machines';

const CHECK_MS = 3000;

interface Wait {
  grant: MachineSetupGrant;
  kind: Machine['kind'];
  /** The machines that were there before the token. */
  knownIds: Set<string>;
}

/** Makes a setup token and waits for the machine that comes with it. */
export function useNewMachine(orgId: string | null, onChanged: () => void) {
  const scope = orgId ?? 'personal';
  const [wait, setWait] = useState<Wait | null>(null);
  const [machine, setMachine] = useState<Machine | null>(null);
  const creating = useAction(scope, "Couldn't create a setup token");
  const answersFor = useAnswersFor(scope);

  const create = (request: MachineTokenRequest, onMade: () => void) =>
    creating.run(
      async () => {
        const knownIds = new Set((await fetchMachines(scope)).map(({ id }) => id));
        return { knownIds, kind: request.kind, grant: await createMachineToken(request) };
      },
      (started) => {
        setWait(started);
        onMade();
        onChanged();
      },
    );

  function look(machines: Machine[]) {
    // Redeeming the token lists a machine, but it runs nothing before its worker is up.
    const isNew = ({ id, kind, headless, online }: Machine) =>
      headless && online && kind === wait?.kind && !wait.knownIds.has(id);
    // Once found it is followed, since its tools and its disk are reported a moment later.
    const found = machines.find(machine ? ({ id }) => id === machine.id : isNew);
    if (!found) return;
    setMachine(found);
    if (!machine) onChanged();
  }
  // A failed check is made good by the next one.
  usePoll(() => answersFor(() => fetchMachines(scope), look).catch(() => {}), wait ? CHECK_MS : 0, wait, {
    later: true,
  });

  const rename = useCallback(
    async (id: string, name: string) => {
      const renamed = await renameMachine(id, name);
      setMachine(renamed);
      changeMachineLists(replacing(renamed));
      onChanged();
    },
    [onChanged],
  );

  return { grant: wait?.grant, machine, creating, create, rename };
}
