import type { ChatAttachment, ChatMessage } from '../../../common/chat';
import { isSpaceMessage } from '../../../common/message-kinds';
import type { RoomServerEvents } from '../../../common/room-events';
import { createStore, type Store } from '../../lib/store';
import type { LiveRoom } from '../live/live-room';
import { refusedFor } from '../live/room-actions';
import type { RoomSocket } from '../live/room-socket';
import type { Outgoing } from './handoff';

interface Delivery {
  /** Those that the room hasn't shown yet. */
  waiting: Outgoing[];
  undelivered: Outgoing[];
  /** The connection that took them; none while they wait for one. */
  socketId?: string;
  /** The time of the newest message that stood in the room before. */
  after: number;
  /** The server's reason, when it has refused one of them. */
  refusal?: Error;
  giveBack: (undelivered: Outgoing[], refusal?: Error) => void;
  onEnd: () => void;
}

/** A message that the room doesn't show yet. */
export interface Sending {
  message: Outgoing;
  attachments: ChatAttachment[];
  at: number;
}

/** Most are there sooner. The server may wait for the agent's machine, for some seconds. */
export const SHOWN_AFTER_MS = 400;

/** Nobody can tell whether it was taken. */
export const LEFT_ON_THE_WAY =
  'You left while this was on its way. Look whether it has arrived before you send it again.';

const sending = new WeakMap<RoomSocket, Store<readonly Sending[]>>();

/** What takes its time on that connection, the oldest first. */
export function sendingOver(socket: RoomSocket): Store<readonly Sending[]> {
  const store = sending.get(socket) ?? createStore<readonly Sending[]>([]);
  sending.set(socket, store);
  return store;
}

const eventOf = (message: Outgoing) => (isSpaceMessage(message) ? 'space-message' : 'plove-message');

/** One for each connection, however many views use it: a refusal is about what was sent first, wherever that was. */
const overLine = new WeakMap<RoomSocket, ReturnType<typeof createDeliveries>>();

export function deliveriesOver(...line: Parameters<typeof createDeliveries>): ReturnType<typeof createDeliveries> {
  const [socket] = line;
  const deliveries = overLine.get(socket) ?? createDeliveries(...line);
  overLine.set(socket, deliveries);
  return deliveries;
}

/** Whether the next refusal of a message to an agent is about one that is on its way. */
export const awaitsAgents = (socket: RoomSocket): boolean => overLine.get(socket)?.awaitsAgents() ?? false;

/**
 * Follows what this person sends over a connection until the room shows it, wherever they look by then. What the server
 * refuses, or a lost line swallows, is given back, so that nobody has to write a text twice.
 */
function createDeliveries(socket: RoomSocket, userId: string | undefined, keepOpen: LiveRoom['keepOpen']) {
  let deliveries: Delivery[] = [];
  let release = () => {};
  const onItsWay = sendingOver(socket);

  function begin(): void {
    for (const [event, handler] of EVENTS) socket.on(event, handler);
    window.addEventListener('pagehide', leave);
    release = keepOpen(leave);
  }

  function end(): void {
    for (const [event, handler] of EVENTS) socket.off(event, handler);
    window.removeEventListener('pagehide', leave);
    release();
  }

  function settle(delivery: Delivery, message: Outgoing, isShown: boolean): void {
    delivery.waiting = delivery.waiting.filter((other) => other !== message);
    const others = onItsWay.get().filter((each) => each.message !== message);
    if (others.length < onItsWay.get().length) onItsWay.set(others);
    if (!isShown) delivery.undelivered.push(message);
    if (delivery.waiting.length > 0) return;
    deliveries = deliveries.filter((other) => other !== delivery);
    if (deliveries.length === 0) end();
    delivery.onEnd();
    if (delivery.undelivered.length > 0) delivery.giveBack(delivery.undelivered, delivery.refusal);
  }

  const isShownBy = ({ agentId, text }: Outgoing, shown: ChatMessage) =>
    shown.role === 'user' &&
    shown.senderUserId === userId &&
    shown.content === text &&
    (agentId === undefined || shown.agentId === agentId);

  const handlers = {
    'chat-message'(shown) {
      for (const delivery of deliveries) {
        const message = delivery.waiting.find((message) => isShownBy(message, shown));
        if (message) return settle(delivery, message, true);
      }
    },
    /** Early servers don't say which message they refuse. */
    error(sentence, refused = 'plove-message', code = undefined) {
      const first = deliveries.find(({ waiting }) => eventOf(waiting[0]!) === refused);
      if (!first) return;
      first.refusal = refusedFor(sentence, code);
      settle(first, first.waiting[0]!, false);
    },
    /** The line is back: what went over the former one stands in the room, or never arrived. */
    'room-snapshot'({ messages }) {
      for (const delivery of deliveries) {
        const wasSent = delivery.socketId !== undefined && delivery.socketId !== socket.id;
        delivery.socketId = socket.id;
        if (!wasSent) continue;
        const since = messages.filter(({ ts }) => ts > delivery.after);
        for (const message of delivery.waiting) {
          settle(
            delivery,
            message,
            since.some((shown) => isShownBy(message, shown)),
          );
        }
      }
    },
  } satisfies Partial<RoomServerEvents>;
  const EVENTS = Object.entries(handlers) as [keyof typeof handlers, never][];

  /** A window that closes learns no more whether they arrived, nor does one that has left the room for good. */
  function leave(): void {
    const lost = deliveries;
    deliveries = [];
    end();
    onItsWay.set([]);
    for (const { waiting, undelivered, giveBack, onEnd } of lost) {
      onEnd();
      giveBack([...undelivered, ...waiting], new Error(LEFT_ON_THE_WAY));
    }
  }

  return {
    /** Takes the server's reason against one of them. False when the room has shown it already. */
    refuse(message: Outgoing, reason: Error): boolean {
      const delivery = deliveries.find(({ waiting }) => waiting.includes(message));
      if (!delivery) return false;
      delivery.refusal = reason;
      settle(delivery, message, false);
      return true;
    },
    awaitsAgents: () => deliveries.some(({ waiting }) => eventOf(waiting[0]!) === 'plove-message'),
    /** Call it before the messages go out. `onEnd` is called once nothing of them is on its way any more. */
    follow(
      messages: Outgoing[],
      after: number,
      giveBack: Delivery['giveBack'],
      { attachments = [], onEnd = () => {} }: { attachments?: ChatAttachment[]; onEnd?: () => void } = {},
    ): void {
      if (deliveries.length === 0) begin();
      const socketId = socket.connected ? socket.id : undefined;
      const delivery: Delivery = { waiting: messages, undelivered: [], socketId, after, giveBack, onEnd };
      deliveries = [...deliveries, delivery];
      const at = Date.now();
      setTimeout(() => {
        if (!deliveries.includes(delivery)) return;
        onItsWay.set([...onItsWay.get(), ...delivery.waiting.map((message) => ({ message, attachments, at }))]);
      }, SHOWN_AFTER_MS);
    },
  };
}
