import { useEffect, useEffectEvent, useRef } from 'react';

/** Calls back each time an agent stops running, but not for one that is idle from the start. */
export function useRunEnd(isRunning: boolean | undefined, onEnd: () => unknown): void {
  const wasRunning = useRef(isRunning);
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    if (wasRunning.current && !isRunning) end();
    wasRunning.current = isRunning;
  }, [isRunning]);
}
