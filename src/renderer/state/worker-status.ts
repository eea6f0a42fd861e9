import { useEffect } from 'react';
import type { WorkerStatus } from '../../common/desktop';
import { desktop } from '../api/platform';
import { counted } from '../lib/counted';
import { createStore, useStore } from '../lib/store';

export interface WorkerBadge {
  label: string;
  tone: 'ok' | 'busy' | 'warn' | 'off';
}

export function workerStatusLabel({ state, activeRuns }: WorkerStatus): WorkerBadge {
  const runs = activeRuns.length;
  switch (state) {
    case 'connected':
      return runs > 0
        ? { label: `${counted(runs, 'local agent')} running`, tone: 'busy' }
        : { label: 'Local agents ready', tone: 'ok' };
    case 'connecting':
      return { label: 'Connecting local agents…', tone: 'warn' };
    case 'disconnected':
      return { label: 'Local agents reconnecting…', tone: 'warn' };
    case 'error':
      return { label: 'Local agents offline', tone: 'warn' };
    default:
      return { label: 'Local agents off', tone: 'off' };
  }
}

export const WORKER_OFF: WorkerStatus = { state: 'off', activeRuns: [] };

const store = createStore<WorkerStatus | null>(null);
let isWatched = false;

/** All views of the window hear of it together. */
function watch(): void {
  if (isWatched) return;
  isWatched = true;
  desktop.worker.onStatus(store.set);
  desktop.worker
    .status()
    .then((answer) => {
      // A push is newer than the answer to a question asked before it.
      if (!store.get()) store.set(answer);
    })
    .catch((error) => console.error('[worker] status failed', error));
}

/** This computer's worker as the host tells it; `initial` stands until the host has answered. */
export function useWorkerStatus(initial: WorkerStatus): WorkerStatus {
  useEffect(watch, []);
  return useStore(store, (status) => status) ?? initial;
}

/**
 * Why a machine is away, as far as this application knows: its agents are paused here, or on their way back, of which
 * the server's list doesn't tell yet. Undefined for any other computer.
 */
export type AwayHere = 'paused' | 'returning' | undefined;

export function useAwayHere(machineId: string | undefined): AwayHere {
  useEffect(watch, []);
  return useStore(store, (status) => {
    if (!machineId || status?.workerId !== machineId) return undefined;
    if (status.state === 'off') return 'paused';
    return status.state === 'connecting' || status.state === 'connected' ? 'returning' : undefined;
  });
}
