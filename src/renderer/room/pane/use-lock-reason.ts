import { useRoomValue } from '../context/room-context';
import { ploveDeniedReason } from '../context/room-roles';
import { drivesAgent } from '../live/room-state';

/** Why the person can't message that agent; null when they can. */
export function useLockReason(agentId: string | undefined): string | null {
  return useRoomValue((view) =>
    ploveDeniedReason({
      role: view.myRole,
      controlMode: view.controlMode,
      isDrivingAgent: drivesAgent(view, agentId),
    }),
  );
}
