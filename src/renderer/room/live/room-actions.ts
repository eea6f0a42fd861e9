import type { FailureCode } from '../../../common/failure-codes';
import type { Answer, PloveExtras, RoomServerEvents } from '../../../common/room-events';
import type { DriveRequest } from '../../../common/rooms';
import { readStoredJson, writeStored } from '../../lib/page-storage';
import type { RoomSocket } from './room-socket';
import { driveRequestId, listOf, type RoomSocketState, without } from './room-state';

export interface ReviewFlagRequest {
  note?: string;
  /** Absent when everyone is meant. */
  targetUserIds?: string[];
}

/** Gets the server's reason, with its code. */
export type OnRefused = (reason: Error) => void;

/** What the server says against something, as the failure that it is. */
export const refusedFor = (sentence: string, code?: FailureCode, about?: string): Error =>
  Object.assign(new Error(sentence), { code, about });

/** A hosted agent's machine may have to be started for it. */
const REVERT_MS = 150_000;
const DECISION_MS = 2 * 60_000;

/** Only what says something; null when nothing does. */
function givenExtras(extras: PloveExtras): PloveExtras | null {
  const given = Object.entries(extras).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value));
  return given.length > 0 ? Object.fromEntries(given) : null;
}

const DISMISSED_KEY = 'plove:dismissedRequests';

/** The requests for control that this window's person has dismissed: a reload doesn't bring them back. */
export const dismissedRequests = () => listOf(readStoredJson(DISMISSED_KEY, 'session') as string[] | null);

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
  /** For what the server answers with a reason when it can't be done. */
  const unlessRefused =
    (onRefused: OnRefused): Answer =>
    (refusal, ...more) =>
      refusal !== null && onRefused(refusedFor(refusal, ...more));

  /** The agents whose diffs are shown, once for each panel. */
  const shownDiffs: string[] = [];

  const hideDriveRequest = (request: DriveRequest) =>
    change({ answeredRequestIds: [...getState().answeredRequestIds, driveRequestId(request)] });

  return {
    /** A message to an agent or, without one, to the room as a whole. */
    sendPlove(text: string, agentId?: string, extras: PloveExtras = {}, ...answer: [answer?: Answer]): void {
      notifyTypingStop(agentId);
      const [first, second] = agentId ? [agentId, text] : [text, null];
      emit('plove-message', first, second, givenExtras(extras), ...answer);
    },
    /** A post in the room's spaces that goes to no agent. */
    sendSpaceMessage(
      text: string,
      extras: Pick<PloveExtras, 'id' | 'attachmentIds' | 'docIds' | 'space'> = {},
      ...answer: [answer?: Answer]
    ): void {
      emit('space-message', text, givenExtras(extras) ?? {}, ...answer);
    },
    notifyTyping(agentId: string): void {
      if (agentId) emit('typing', agentId);
    },
    notifyTypingStop,
    notifySpaceTyping: (isTyping: boolean, threadId?: string) => void emit('space-typing', isTyping, threadId),

    requestDiff: (agentId?: string) => void emit('request-diff', agentId),
    /** For a panel that shows an agent's diff until the answer is called: the server sends it no longer than needed. */
    showDiff(agentId: string): () => void {
      shownDiffs.push(agentId);
      return () => {
        shownDiffs.splice(shownDiffs.indexOf(agentId), 1);
        if (shownDiffs.includes(agentId)) return;
        emit('hide-diff', agentId);
        // That there are no changes may be wrong by the time that somebody looks again.
        const { diffByAgent } = getState();
        if (!diffByAgent[agentId]) change({ diffByAgent: without(diffByAgent, agentId) });
      };
    },
    /** Answers why it can't be done, or null once it is. */
    revertChanges: (message: { messageId: string; agentId: string }) =>
      new Promise<string | null>((resolve) => {
        const { socket } = getState();
        if (!socket) return resolve('There is no connection to the workspace. Try again.');
        const settle = (refusal: string | null) => {
          socket.off('changes-reverted', onReverted);
          socket.off('error', onError);
          resolve(refusal);
        };
        // An older server answers by these alone.
        const onReverted = ({ messageId }: { messageId: string }) => messageId === message.messageId && settle(null);
        const onError: RoomServerEvents['error'] = (sentence, refused) =>
          refused === 'revert-changes' && settle(sentence);
        socket.on('changes-reverted', onReverted);
        socket.on('error', onError);
        socket.timeout(REVERT_MS).emit('revert-changes', { roomId, ...message }, (isLate, refusal) => {
          settle(isLate ? 'The workspace didn’t answer in time. Look at the file before you try again.' : refusal);
        });
      }),
    approvePlan: (plan: { messageId: string; agentId: string }, onRefused: OnRefused) =>
      void emit('approve-plan', plan, unlessRefused(onRefused)),
    dismissPlan: (messageId: string, onRefused: OnRefused) =>
      void emit('dismiss-plan', { messageId }, unlessRefused(onRefused)),
    skipQuestions: (agentId: string, onRefused: OnRefused) =>
      void emit('skip-questions', agentId, unlessRefused(onRefused)),
    /** `onOpen` is called when it has to be decided anew: with the reason, or when no line was found for two minutes. */
    decideApproval(
      requestId: string,
      approved: boolean,
      alwaysAllow: boolean,
      onOpen: (refusal?: Error) => void,
    ): void {
      const options = alwaysAllow ? ({ alwaysAllow } as const) : null;
      getState()
        .socket?.timeout(DECISION_MS)
        .emit('tool-approval-decision', requestId, approved, options, (isLost, ...answer) =>
          isLost ? onOpen() : unlessRefused(onOpen)(...answer),
        );
    },

    requestDrive(agentId: string | undefined, onRefused: OnRefused): void {
      const { pendingOutgoingDrive } = getState();
      change({ pendingOutgoingDrive: { agentId } });
      const refused: OnRefused = (reason) => {
        change({ pendingOutgoingDrive });
        onRefused(reason);
      };
      emit('request-drive', agentId ?? null, unlessRefused(refused));
    },
    releaseDrive(agentId?: string): void {
      change({ pendingOutgoingDrive: null });
      emit('release-drive', agentId);
    },
    grantDrive(request: DriveRequest, agentId: string | undefined, onRefused: OnRefused): void {
      const { socketId } = request;
      const answer = unlessRefused((reason) => {
        const { answeredRequestIds } = getState();
        change({ answeredRequestIds: answeredRequestIds.filter((id) => id !== driveRequestId(request)) });
        onRefused(reason);
      });
      if (agentId) emit('grant-drive', agentId, socketId, answer);
      else emit('grant-drive', socketId, null, answer);
      hideDriveRequest(request);
    },
    dismissDriveRequest(request: DriveRequest): void {
      hideDriveRequest(request);
      writeStored(DISMISSED_KEY, JSON.stringify([...dismissedRequests(), driveRequestId(request)]), 'session');
    },

    flagReview: (request: ReviewFlagRequest) => void emit('flag-review', request),
    ackReview: (pingId: string, onRefused: OnRefused) => void emit('ack-review', pingId, unlessRefused(onRefused)),
    dismissReview: (pingId: string, onRefused: OnRefused) =>
      void emit('dismiss-review', pingId, unlessRefused(onRefused)),
    leaveRoom: () => void emit('leave-room'),
    removeMember: (userId: string) => void emit('remove-member', userId),
  };
}
