import { useRoomValue } from '../room-context';
import { ploveDeniedReason } from '../room-roles';
import { drivesAgent } from '../room-state';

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
