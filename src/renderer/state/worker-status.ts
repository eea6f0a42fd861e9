import { useEffect, useState } from 'react';
import type { WorkerStatus } from '../../common/desktop';
import { desktop } from '../api/platform';
import { counted } from '../lib/counted';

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

/** This computer's worker as the host tells it; `initial` stands until the host has answered. */
export function useWorkerStatus(initial: WorkerStatus): WorkerStatus {
  const [status, setStatus] = useState(initial);
  useEffect(() => {
    // A push is newer than the answer to a question asked before it.
    let isOutdated = false;
    const stop = desktop.worker.onStatus((pushed) => {
      isOutdated = true;
      setStatus(pushed);
    });
    desktop.worker
      .status()
      .then((answer) => {
        if (!isOutdated && answer) setStatus(answer);
      })
      .catch((error) => console.error('[worker] status failed', error));
    return () => {
      isOutdated = true;
      stop();
    };
  }, []);
  return status;
}
