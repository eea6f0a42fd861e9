import { useEffect, useState } from 'react';

/** A flag that is on for `ms` milliseconds after each call of the function beside it, or until the last one is called. */
export function useFlash(ms: number): [isOn: boolean, flash: () => void, end: () => void] {
  const [calls, setCalls] = useState(0);
  useEffect(() => {
    if (!calls) return;
    const timer = setTimeout(() => setCalls(0), ms);
    return () => clearTimeout(timer);
  }, [calls, ms]);
  return [calls > 0, () => setCalls((count) => count + 1), () => setCalls(0)];
}
