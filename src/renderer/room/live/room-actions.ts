import type { PloveExtras } from '../../../common/room-events';
import type { RoomSocket } from './room-socket';
import type { RoomSocketState } from './room-state';

export interface ReviewFlagRequest {
  note?: string;
  /** Absent when everyone is meant. */
  targetUserIds?: string[];
}

/** A hosted agent's machine may have to be started for it. */
const REVERT_MS = 150_000;

/** Only what says something; null when nothing does. */
function givenExtras(extras: PloveExtras): PloveExtras | null {
  const given = Object.entries(extras).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value));
  return given.length > 0 ? Object.fromEntries(given) : null;
}

export type RoomActions = ReturnType<typeof roomActions>;

/**
 * What a person can do in a room over its socket. Every answer is an event of its own: a message stands in the list once
 * the server has sent it back.
 */
export function roomActions(
  roomId: string,
  getState: () => RoomSocketState,
  change: (change: Partial<RoomSocketState>) => void,
) {
  const emit: RoomSocket['emit'] = (event, ...args) => getState().socket?.emit(event, ...args) as RoomSocket;
  const notifyTypingStop = (agentId?: string) => void emit('typing-stop', agentId);
  /** The last refusal goes with the next message: a post, or a command such as /remember, starts no run to clear it. */
  const clearRefusal = () => {
    const { agentError, errorByAgent } = getState();
    const isRefusal = agentError && !Object.values(errorByAgent).includes(agentError);
    change({ isMachineAway: false, ...(isRefusal && { agentError: '' }) });
  };

  return {
    clearRefusal,
    /** A message to an agent or, without one, to the room as a whole. */
    sendPlove(text: string, agentId?: string, extras: PloveExtras = {}): void {
      notifyTypingStop(agentId);
      clearRefusal();
      if (agentId) emit('plove-message', agentId, text, givenExtras(extras));
      else emit('plove-message', text, null, givenExtras(extras));
    },
    /** A post in the room's spaces that goes to no agent. */
    sendSpaceMessage(text: string, extras: Pick<PloveExtras, 'attachmentIds' | 'docIds' | 'space'> = {}): void {
      clearRefusal();
      emit('space-message', text, givenExtras(extras) ?? {});
    },
    notifyTyping(agentId: string): void {
      if (agentId) emit('typing', agentId);
    },
    notifyTypingStop,
    notifySpaceTyping: (isTyping: boolean, threadId?: string) => void emit('space-typing', isTyping, threadId),

    requestDiff: (agentId?: string) => void emit('request-diff', agentId),
    /** Answers why it can't be done, or null once it is. */
    revertChanges: (message: { messageId: string; agentId: string }) =>
      new Promise<string | null>((resolve) => {
        const { socket } = getState();
        if (!socket) return resolve('There is no connection to the workspace. Try again.');
        socket.timeout(REVERT_MS).emit('revert-changes', { roomId, ...message }, (isLate, refusal) => {
          resolve(isLate ? 'The workspace didn’t answer in time. Look at the file before you try again.' : refusal);
        });
      }),
    approvePlan: (messageId: string, agentId: string) => void emit('approve-plan', { messageId, agentId }),
    dismissPlan: (messageId: string) => void emit('dismiss-plan', { messageId }),
    decideApproval: (requestId: string, approved: boolean, alwaysAllow = false) =>
      void emit('tool-approval-decision', requestId, approved, alwaysAllow ? { alwaysAllow } : null),

    requestDrive(agentId?: string): void {
      change({ pendingOutgoingDrive: { agentId } });
      emit('request-drive', agentId);
    },
    releaseDrive(agentId?: string): void {
      change({ pendingOutgoingDrive: null });
      emit('release-drive', agentId);
    },
    grantDrive(toSocketId: string, agentId?: string): void {
      if (agentId) emit('grant-drive', agentId, toSocketId);
      else emit('grant-drive', toSocketId);
      change({ pendingRequest: null });
    },
    dismissDriveRequest: () => change({ pendingRequest: null }),

    flagReview: (request: ReviewFlagRequest) => void emit('flag-review', request),
    ackReview: (pingId: string) => void emit('ack-review', pingId),
    dismissReview: (pingId: string) => void emit('dismiss-review', pingId),
    leaveRoom: () => void emit('leave-room'),
    removeMember: (userId: string) => void emit('remove-member', userId),
  };
}
