import type { Socket } from 'socket.io-client';
import type { AgentEvent, ServerToWorker, WorkerToServer } from '../../common/worker';
import type { WorkerLogger } from './worker-logger';

const MAX_QUEUE = 500;
/** A server that has confirmed none of so many never will. */
const MAX_UNCONFIRMED = 500;
/** So many connections in a row that end before the server has confirmed one and the same event. */
const MAX_BREAKS = 3;
/** Characters. A server that hangs up on less can't store it at the moment, as with a full disk, and takes it later. */
const LARGE_EVENT = 1_000_000;

type EventName = keyof WorkerToServer;
export type Outgoing = { [K in EventName]: { event: K; payload: Parameters<WorkerToServer[K]>[0] } }[EventName];

/**
 * Adds an event that waits for the connection. A full queue loses texts that later ones repeat, then its oldest; a run
 * that loses events gets one `gap` in their place. What it has said goes on to its next words.
 */
export function enqueue(queue: Outgoing[], item: Outgoing): void {
  queue.push(item);
  while (queue.length > MAX_QUEUE) {
    const outdated = queue.findIndex(isOutdated);
    if (outdated >= 0) queue.splice(outdated, 1);
    else dropOldest(queue);
  }
}

/** Without these a run would lose its conversation or its end, or people what their agent has forgotten. */
const KEPT = new Set<AgentEvent['kind']>(['session', 'gap', 'forgotten', 'compacted', 'done', 'error']);

function dropOldest(queue: Outgoing[]): void {
  const index = queue.findIndex(
    (item, at) =>
      item.event !== 'worker:agent-event' ||
      !(KEPT.has(item.payload.event.kind) || (textOf(item) && !nextText(queue, at))),
  );
  const dropped = queue[index];
  if (dropped?.event !== 'worker:agent-event') {
    queue.splice(Math.max(0, index), 1);
    return;
  }
  const [lost, next] = [textOf(dropped)?.event, nextText(queue, index)?.event];
  if (lost && next?.from && next.from > (lost.from ?? 0)) {
    next.text = lost.text + next.text;
    next.from = lost.from;
  }
  const { roomId, agentId, runId } = dropped.payload;
  const earlierGap = queue.findIndex(
    ({ event, payload }) =>
      event === 'worker:agent-event' &&
      payload.event.kind === 'gap' &&
      payload.roomId === roomId &&
      payload.agentId === agentId &&
      payload.runId === runId,
  );
  // It takes the number of the last dropped event: a server that has stored that one has missed nothing.
  queue[index] = { event: dropped.event, payload: { ...dropped.payload, event: { kind: 'gap' } } };
  if (earlierGap >= 0) queue.splice(earlierGap, 1);
}

function isOutdated(item: Outgoing, index: number, queue: Outgoing[]): boolean {
  const event = textOf(item)?.event;
  if (!event?.kind.endsWith('_delta')) return false;
  const next = nextText(queue, index)?.event;
  return next !== undefined && next.from === event.from && next.text.startsWith(event.text);
}

/** The thought or reply that an event carries, and whose it is. */
function textOf(item: Outgoing) {
  if (item.event !== 'worker:agent-event') return undefined;
  const { roomId, agentId, runId, event } = item.payload;
  if (!('text' in event) || event.kind === 'status') return undefined;
  return { stream: [roomId, agentId, runId, event.kind.split('_')[0]].join(), event };
}

/** What the same run thinks or says next. */
function nextText(queue: Outgoing[], index: number) {
  const stream = textOf(queue[index]!)?.stream;
  for (let later = index + 1; stream && later < queue.length; later++) {
    const next = textOf(queue[later]!);
    if (next?.stream === stream) return next;
  }
  return undefined;
}

/** An event for a server that keeps no replies. Of what a run said before its last call that one needs but the length. */
function withLength(payload: Outgoing['payload']): Outgoing['payload'] {
  if (!('event' in payload) || !('text' in payload.event) || !('from' in payload.event)) return payload;
  const { from = 0, ...event } = payload.event;
  return { ...payload, event: { ...event, text: ' '.repeat(from) + event.text } };
}

/** Keeps what a machine says, in order, until its server has it. */
export function createOutgoingQueue(socket: Socket<ServerToWorker, WorkerToServer>, log: WorkerLogger) {
  /** What waits for a connection. While there is one, what was sent and isn't confirmed yet. */
  const queue: Outgoing[] = [];
  /** Whether events go out over this connection. */
  let isOpen = false;
  let keepsReplies = false;
  /** The ids of the requests whose answer hasn't gone out yet. */
  const unanswered = new Set<string>();
  /** Whether this server confirms at all: to another one nothing may be said twice. */
  let isConfirming = false;
  /** Whether that includes what became of a revert. */
  let confirmsReverts = false;
  /** The oldest event that was unconfirmed when the connection broke last, and how often in a row it was that. */
  let suspect: { item?: Outgoing; breaks: number } = { breaks: 0 };
  /** Whether any of it went out over this connection: some break before the server has let the machine in. */
  let isTold = false;
  let lastSeq = 0;

  function remove(item: Outgoing): void {
    const at = queue.indexOf(item);
    if (at >= 0) queue.splice(at, 1);
  }

  function emit(item: Outgoing): void {
    const { event, payload } = item;
    if ('requestId' in payload) unanswered.delete(payload.requestId);
    const isOfRun = event === 'worker:agent-event' || event === 'worker:file-diff';
    if (!isOfRun && !(event === 'worker:files-reverted' && confirmsReverts)) {
      remove(item);
      (socket as Socket).emit(event, payload);
      return;
    }
    isTold = true;
    const told = keepsReplies ? payload : withLength(payload);
    if (!isConfirming && queue.length > MAX_UNCONFIRMED) queue.length = 0;
    (socket as Socket).emit(event, told, () => {
      isConfirming = true;
      remove(item);
    });
  }

  function open(): void {
    if (isOpen) return;
    isOpen = true;
    if (queue.length > 0) log.detail(`  Flushing ${queue.length} buffered event(s)…`);
    for (const item of [...queue]) emit(item);
  }

  return {
    unanswered,
    isOpen: () => isOpen,

    send(item: Outgoing): void {
      if (item.event === 'worker:agent-event') item.payload.seq = ++lastSeq;
      if (!isOpen) enqueue(queue, item);
      else {
        queue.push(item);
        emit(item);
      }
    },

    /** For a new connection. After a server that kept replies an older one may be back, which its terms will tell. */
    flush(): void {
      if (!keepsReplies) open();
    },

    /** What this server says of itself. */
    setTerms(terms: { confirms?: boolean; confirmsReverts?: boolean; keepsReplies?: boolean }): void {
      isConfirming ||= terms.confirms === true;
      confirmsReverts = terms.confirmsReverts === true;
      keepsReplies = terms.keepsReplies === true;
      open();
    },

    /**
     * For a lost connection. The server hangs up on what is too large for it, which would keep the machine away for good if
     * it were said again and again: answers whether such an event was left out.
     */
    hold(): boolean {
      isOpen = false;
      if (!isTold) return false;
      isTold = false;
      const [oldest] = queue;
      suspect = { item: oldest, breaks: oldest === suspect.item ? suspect.breaks + 1 : 1 };
      const isRefused = suspect.breaks === MAX_BREAKS && JSON.stringify(oldest ?? '').length > LARGE_EVENT;
      if (isRefused) queue.shift();
      if (!isConfirming) queue.length = 0;
      return isRefused;
    },
  };
}
