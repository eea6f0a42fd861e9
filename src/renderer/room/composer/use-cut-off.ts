import { useEffect, useState } from 'react';

/** A room that opens, and a line that comes back at once, are no news. */
const PATIENCE_MS = 1000;

/** Whether people should hear that there is no connection. */
export function useCutOff(connected: boolean): boolean {
  const [isCutOff, setCutOff] = useState(false);
  if (connected && isCutOff) setCutOff(false);
  useEffect(() => {
    if (connected) return;
    const timer = setTimeout(() => setCutOff(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [connected]);
  return isCutOff;
}
