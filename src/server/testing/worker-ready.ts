import type { WorkerReadyPayload } from '../../common/worker';

/** What a new worker tells about itself. */
export const workerReady = (workerId: string, more: Partial<WorkerReadyPayload> = {}): WorkerReadyPayload => ({
  workerId,
  machineName: workerId,
  os: 'linux',
  arch: 'x64',
  client: 'desktop',
  agents: [],
  maxConcurrent: 4,
  protocol: 16,
  activeRuns: [],
  activeRoomId: null,
  busy: false,
  ...more,
});
