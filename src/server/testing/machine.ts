import { once } from 'node:events';
import type { Socket } from 'socket.io-client';
import type { WorkerReadyPayload } from '../../common/worker';
import { createWorker, type WorkerHandle, type WorkerOptions } from '../../main/worker/worker';
import { machineLink } from '../machines/link';
import { machineRoom, workers } from '../machines/machine';
import { nextEvent, type TestPerson, type TestServer } from './server';
import { workerReady } from './worker-ready';

export interface TestMachine {
  id: string;
  worker: WorkerHandle;
  /** Loses the connection, as when a network changes, and waits until the worker is back by itself. */
  reconnect(): Promise<void>;
  stop(): Promise<void>;
}

/** For tests: a real worker of this person, connected. What it runs lives in this process's HOME. */
export async function startTestMachine(
  server: TestServer,
  person: TestPerson,
  options: Partial<WorkerOptions> = {},
): Promise<TestMachine> {
  // After a restart it is another server's.
  const events = () => machineLink(server.ctx).events;
  const quiet = () => {};
  const connected = once(events(), 'ready');
  const worker = createWorker({
    serverUrl: server.url,
    token: person.token,
    email: person.email,
    client: 'desktop',
    pickFolder: async () => null,
    log: { info: quiet, detail: quiet, success: quiet, warn: quiet, error: quiet },
    ...options,
  });
  await connected;
  const id = worker.workerId;
  return {
    id,
    worker,
    async reconnect() {
      const back = once(events(), 'ready');
      for (const socket of workers(server.ctx).sockets.values()) {
        if (socket.rooms.has(machineRoom(id))) socket.conn.close();
      }
      await back;
    },
    async stop() {
      const left = machineLink(server.ctx).online(id) ? once(events(), 'gone') : null;
      worker.stop();
      await left;
    },
  };
}

/** For tests: a connected machine that says only what the test has it say. */
export async function playMachine(person: TestPerson, id: string, more?: Partial<WorkerReadyPayload>): Promise<Socket> {
  const worker = await person.socket({}, '/worker');
  const settings = nextEvent(worker, 'worker:settings');
  worker.emit('worker:ready', workerReady(id, more));
  await settings;
  return worker;
}
