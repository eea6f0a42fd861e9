import { useEffect, useState } from 'react';

/** A flag that is on for `ms` milliseconds after each call of the function beside it. */
export function useFlash(ms: number): [boolean, () => void] {
  const [calls, setCalls] = useState(0);
  useEffect(() => {
    if (!calls) return;
    const timer = setTimeout(() => setCalls(0), ms);
    return () => clearTimeout(timer);
  }, [calls, ms]);
  return [calls > 0, () => setCalls((count) => count + 1)];
}
