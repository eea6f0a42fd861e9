import type { Teammate } from '../../e2e/teammate';
import { workerReady } from '../../src/server/testing/worker-ready';

/** An agent of the teammate whose machine does what the bench says. */
export async function addPlayedAgent(editor: Pick<Teammate, 'call' | 'socket'>, roomId: string, machineId = 'laptop') {
  const machine = await editor.socket({}, '/worker');
  machine.on('worker:list-dirs', ({ requestId, path }) =>
    machine.emit('worker:dirs-listed', { requestId, listing: { path, parent: null, roots: [], entries: [] } }),
  );
  for (const request of ['worker:workspace-git', 'worker:workspace-dir']) {
    machine.on(request, ({ requestId }) => machine.emit(`${request}-result`, { requestId, error: 'Nothing here' }));
  }
  machine.emit('worker:ready', workerReady(machineId));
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
