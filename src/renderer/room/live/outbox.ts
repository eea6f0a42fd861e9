import type { ChatAttachment, ChatMessage } from '../../../common/chat';
import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import type { Answer, RoomServerEvents } from '../../../common/room-events';
import { showToast } from '../../kit/toast';
import { type RoomActions, refusedFor } from './room-actions';
import type { RoomSocketState, Sent } from './room-state';

/** What somebody has sent in one go. */
interface Dispatch {
  userId?: string;
  messages: readonly Sent[];
  attachments?: ChatAttachment[];
  /** Called once nothing of it is on its way any more, with what hasn't arrived and why. */
  onEnd: (back: Returned | null) => void;
  /** Asked with each new line, which may bring news: why it isn't to go out any more. */
  isOver?: () => string | undefined;
}

/** Messages that haven't arrived. */
export interface Returned {
  messages: readonly Sent[];
  /** Absent when their writer has left. */
  reason?: Error;
  /** Nobody knows whether the server has taken them. */
  isInDoubt: boolean;
}

interface Pending extends Dispatch {
  at: number;
  /** It has gone out over some line. */
  isOut: boolean;
  /** The room shows it as on its way. */
  isSlow: boolean;
  waiting: readonly Sent[];
  back: Returned | null;
}

/** Most are there sooner. The server may wait for the agent's machine, for some seconds. */
export const SHOWN_AFTER_MS = 400;

/** Nobody wants to find an order carried out the next morning, when the laptop opens. */
const LONGEST_WAY_MS = 2 * 60_000;
const LOOK_EVERY_MS = 1000;

export const MAY_HAVE_ARRIVED = 'This may have arrived.';
export const NO_LINE = 'There was no connection for two minutes.';

/** Earlier servers put no note into the chat when a command such as /integrate fails after the room has shown it. */
const refuseLate = (sentence: string) => showToast(sentence, 'danger');

export type Outbox = ReturnType<typeof createOutbox>;

/**
 * What this person has sent and the server hasn't answered, wherever they look by now. Each message goes out again with each
 * new line, under its id, until it is answered; the server makes it once. What is refused, or finds no line, comes back.
 */
export function createOutbox(
  getState: () => RoomSocketState,
  change: (change: Partial<RoomSocketState>) => void,
  { sendPlove, sendSpaceMessage }: Pick<RoomActions, 'sendPlove' | 'sendSpaceMessage'>,
  onEmpty: () => void,
) {
  let pending: readonly Pending[] = [];
  /** Whether the server has shown the room over the line that is up now. */
  let isUp = false;
  let looking: ReturnType<typeof setInterval> | undefined;

  function show(): void {
    const sending = pending.flatMap(({ isSlow, waiting, attachments, at }) =>
      isSlow ? waiting.map((message) => ({ ...message, attachments, at })) : [],
    );
    if (sending.length !== getState().sending.length) change({ sending });
  }

  /** Takes messages out of what is on its way: they have arrived or come back. */
  function settle(dispatch: Pending, messages: readonly Sent[], why?: Omit<Returned, 'messages'>): void {
    const { back } = dispatch;
    dispatch.waiting = dispatch.waiting.filter((message) => !messages.includes(message));
    if (why) {
      const isInDoubt = why.isInDoubt || back?.isInDoubt === true;
      dispatch.back = { ...why, isInDoubt, messages: [...(back?.messages ?? []), ...messages] };
    }
    if (dispatch.waiting.length === 0) pending = pending.filter((other) => other !== dispatch);
    show();
    if (dispatch.waiting.length > 0) return;
    dispatch.onEnd(dispatch.back);
    if (pending.length > 0) return;
    clearInterval(looking);
    onEmpty();
  }

  const refuse = (dispatch: Pending, message: Sent, reason: Error) =>
    settle(dispatch, [message], { reason, isInDoubt: false });

  function returnAll(isMeant: (dispatch: Pending) => boolean, reason?: string): void {
    for (const dispatch of pending.filter(isMeant)) {
      const why = reason ? { reason: new Error(reason), isInDoubt: dispatch.isOut } : { isInDoubt: true };
      settle(dispatch, dispatch.waiting, why);
    }
  }

  /** All of it with the first: what was written after it may build on that. */
  function returnLate(): void {
    if (Date.now() - (pending[0]?.at ?? Number.POSITIVE_INFINITY) > LONGEST_WAY_MS) returnAll(() => true, NO_LINE);
  }

  function emit(dispatch: Pending): void {
    dispatch.isOut = true;
    for (const message of dispatch.waiting) {
      const { id, agentId, text, extras } = message;
      const carried = getState().takesMessageIds ? { ...extras, id } : extras;
      const answer: Answer = (refusal, ...more) => {
        const isWaiting = dispatch.waiting.includes(message);
        if (refusal === null) isWaiting && settle(dispatch, [message]);
        else if (isWaiting) refuse(dispatch, message, refusedFor(refusal, ...more));
        else refuseLate(refusal);
      };
      if (agentId === SPACE_CHANNEL_ID) sendSpaceMessage(text, carried, answer);
      else sendPlove(text, agentId, carried, answer);
    }
  }

  /** What the room shows has arrived. */
  function take(shown: ChatMessage): void {
    // Without ids that are one's own words.
    const isShown = ({ userId }: Pending, { id, agentId, text }: Sent) =>
      getState().takesMessageIds
        ? shown.id === id
        : shown.role === 'user' &&
          shown.senderUserId === userId &&
          shown.content === text &&
          (agentId === undefined || shown.agentId === agentId);
    for (const dispatch of pending) {
      const message = dispatch.waiting.find((message) => isShown(dispatch, message));
      if (!message) continue;
      settle(dispatch, [message]);
      return;
    }
  }

  function begin(): void {
    if (isUp) return;
    isUp = true;
    // The same words may be older ones.
    if (getState().takesMessageIds) getState().messages.forEach(take);
    returnLate();
    if (!getState().takesMessageIds) returnAll(({ isOut }) => isOut, MAY_HAVE_ARRIVED);
    for (const dispatch of pending) {
      const why = dispatch.isOver?.();
      if (why) settle(dispatch, dispatch.waiting, { reason: new Error(why), isInDoubt: false });
      else emit(dispatch);
    }
  }

  const handlers = {
    'room-snapshot': begin,
    'chat-history': begin,
    'chat-message': take,
    /** From early servers, which give no answers. */
    error(sentence, refused = 'plove-message', ...more) {
      const isMeant = ({ agentId }: Sent) =>
        refused === (agentId === SPACE_CHANNEL_ID ? 'space-message' : 'plove-message');
      const first = pending.find(({ waiting }) => waiting.some(isMeant));
      const reason = refusedFor(sentence, ...more);
      if (first) refuse(first, first.waiting.find(isMeant)!, reason);
      else if (refused === 'plove-message') refuseLate(sentence);
    },
  } satisfies Partial<RoomServerEvents>;

  return {
    handlers,
    isEmpty: () => pending.length === 0,
    disconnected(): void {
      isUp = false;
    },
    /** The window closes, or its person leaves the room or signs out: they learn no more whether anything arrives. */
    leave(): void {
      returnAll(() => true);
    },
    send(sent: Dispatch): void {
      const way = { at: Date.now(), isOut: false, isSlow: false, waiting: sent.messages, back: null };
      const dispatch: Pending = { ...sent, ...way };
      if (pending.length === 0) looking = setInterval(() => isUp || returnLate(), LOOK_EVERY_MS);
      pending = [...pending, dispatch];
      setTimeout(() => {
        dispatch.isSlow = true;
        show();
      }, SHOWN_AFTER_MS);
      if (isUp) emit(dispatch);
    },
  };
}
