import { useEffect, useRef } from 'react';
import { useOnceOnView } from '../../lib/on-view';

/** Calls back when an agent has stopped running and the caller is on view, but not for one that is idle from the start. */
export function useRunEnd(isRunning: boolean | undefined, onEnd: () => unknown): void {
  const wasRunning = useRef(isRunning);
  const end = useOnceOnView(onEnd);
  useEffect(() => {
    if (wasRunning.current && !isRunning) end();
    wasRunning.current = isRunning;
  }, [isRunning, end]);
}
