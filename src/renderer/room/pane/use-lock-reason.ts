import { useRoomValue } from '../room-context';
import { ploveDeniedReason } from '../room-roles';

/** Why the person can't message that agent; null when they can. In a room of one agent whoever drives, drives it. */
export function useLockReason(agentId: string | undefined): string | null {
  return useRoomValue(({ myRole, controlMode, agents, amDriver, drivingAgentIds }) =>
    ploveDeniedReason({
      role: myRole,
      controlMode,
      isDrivingAgent: (agentId !== undefined && drivingAgentIds.includes(agentId)) || (agents.length <= 1 && amDriver),
    }),
  );
}
