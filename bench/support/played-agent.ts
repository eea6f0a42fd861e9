import type { Teammate } from '../../e2e/teammate';
import { workerReady } from '../../src/server/testing/worker-ready';

/** An agent of the teammate whose machine does what the bench says. */
export async function addPlayedAgent(editor: Pick<Teammate, 'call' | 'socket'>, roomId: string, machineId = 'laptop') {
  const machine = await editor.socket({}, '/worker');
  machine.on('worker:list-dirs', ({ requestId, path }) =>
    machine.emit('worker:dirs-listed', { requestId, listing: { path, parent: null, roots: [], entries: [] } }),
  );
  machine.on('worker:workspace-git', ({ requestId }) =>
    machine.emit('worker:workspace-git-result', { requestId, error: 'Nothing here' }),
  );
  // Before its first run the server asks what the project would start by itself.
  machine.on('worker:workspace-dir', ({ requestId }) =>
    machine.emit('worker:workspace-dir-result', { requestId, entries: [] }),
  );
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
