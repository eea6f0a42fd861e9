import type { Teammate } from '../../e2e/teammate';
import type * as TestMachines from '../../src/server/testing/machine';
import { openServerModules } from '../load/server-modules';

let machines: typeof TestMachines | undefined;

/** An agent of the teammate whose machine does what the bench says. */
export async function addPlayedAgent(editor: Pick<Teammate, 'call' | 'socket'>, roomId: string, machineId = 'laptop') {
  const machine = await editor.socket({}, '/worker');
  machine.on('worker:list-dirs', ({ requestId, path }) =>
    machine.emit('worker:dirs-listed', { requestId, listing: { path, parent: null, roots: [], entries: [] } }),
  );
  for (const request of ['worker:workspace-git', 'worker:workspace-dir']) {
    machine.on(request, ({ requestId }) => machine.emit(`${request}-result`, { requestId, error: 'Nothing here' }));
  }
  if (!machines) {
    const modules = await openServerModules();
    machines = await modules.load<typeof TestMachines>('testing/machine');
    await modules.close();
  }
  machine.emit('worker:ready', machines.workerReady(machineId));
  await new Promise((ready) => machine.once('worker:settings', ready));
  const seat = {
    label: 'Bolt',
    backend: 'cursor',
    runtime: 'local',
    authMode: 'cli',
    repoPath: '/project',
    machineId,
  };
  return { machine, agentId: (await editor.call('POST', `/rooms/${roomId}/agents`, seat)).id as string };
}
