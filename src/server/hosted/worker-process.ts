import type { GateFolders } from '../../common/worker';
import { createWorker, type WorkerHandle } from '../../main/worker/worker';

/** What the server tells the worker that it starts for one agent. It comes this way so that no tool finds it around. */
export interface HostedWorkerOrder {
  serverUrl: string;
  token: string;
  machineId: string;
  gateFolders: GateFolders;
}

const note = (message: string) => console.error(`[hosted agent] ${message.trim()}`);
const silent = () => {};
let worker: WorkerHandle | undefined;

process.once('message', ({ serverUrl, token, machineId, gateFolders }: HostedWorkerOrder) => {
  worker = createWorker({
    serverUrl,
    token,
    machineId,
    gateFolders,
    email: '',
    client: 'cli',
    pickFolder: async () => null,
    log: { info: silent, detail: silent, success: silent, warn: silent, error: note },
    onRevoked: leave,
  });
});

// The server is gone: nobody could see or stop what goes on here.
process.once('disconnect', leave);
process.once('SIGTERM', leave);

function leave(): void {
  worker?.stop();
  process.exit();
}
