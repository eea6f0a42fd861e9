import type { EventEmitter } from 'node:events';
import type {
  ActiveRun,
  ServerToWorker,
  WorkerRequestName,
  WorkerRequests,
  WorkerToServer,
} from '../../common/worker';

type PayloadOf<E extends keyof WorkerToServer> = Parameters<WorkerToServer[E]>[0];

/** What workers report beside the answers to requests; each event names its machine first. */
export interface MachineEvents {
  /** Connected or connected again, with the runs that are still going there. */
  ready: [machineId: string, activeRuns: ActiveRun[]];
  /** The connection is gone; runs may go on, terminals don't. */
  gone: [machineId: string];
  'agent-event': [machineId: string, payload: PayloadOf<'worker:agent-event'>];
  'file-diff': [machineId: string, payload: PayloadOf<'worker:file-diff'>];
  'files-reverted': [machineId: string, payload: PayloadOf<'worker:files-reverted'>];
  'terminal-output': [machineId: string, payload: PayloadOf<'worker:terminal-output'>];
  'terminal-status': [machineId: string, payload: PayloadOf<'worker:terminal-status'>];
}

type Sent = Exclude<keyof ServerToWorker, WorkerRequestName>;

/** The server's line to the workers of all machines. */
export interface MachineLink {
  events: EventEmitter<MachineEvents>;
  online(machineId: string): boolean;
  /** Sends what has no answer. False when the machine is away: nothing is kept for later. */
  send<E extends Sent>(machineId: string, event: E, payload: Parameters<ServerToWorker[E]>[0]): boolean;
  /**
   * Asks and waits. Fails with a sentence for people: the worker's own, or that the machine is offline, went away
   * meanwhile or did not answer in time.
   */
  request<K extends WorkerRequestName>(
    machineId: string,
    name: K,
    payload: WorkerRequests[K]['payload'],
  ): Promise<WorkerRequests[K]['result']>;
}
