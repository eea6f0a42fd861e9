import { useRoomValue } from '../context/room-context';
import { lockReason } from '../context/room-view';

/** Why the person can't message that agent; null when they can. */
export const useLockReason = (agentId: string | undefined): string | null =>
  useRoomValue((view) => lockReason(view, agentId));
