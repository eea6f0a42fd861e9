import type { Machine } from '../../../common/workspaces';
import { useMachines } from './use-machines';

const POLL_MS = 10_000;

/** One machine of the window's shared list; null while it isn't there. */
export function useMachineInfo(machineId: string | null | undefined): Machine | null {
  const { machines } = useMachines(POLL_MS);
  return machines?.find(({ id }) => id === machineId) ?? null;
}
