import type { AgentEvent, WorkerToServer } from '../../common/worker';

const MAX_QUEUE = 500;

type EventName = keyof WorkerToServer;
export type Outgoing = { [K in EventName]: { event: K; payload: Parameters<WorkerToServer[K]>[0] } }[EventName];

/**
 * Adds an event that waits for the connection. A full queue loses texts that later ones repeat, then its oldest; a run
 * that loses events gets one `gap` in their place.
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
  const index = queue.findIndex((item) => item.event !== 'worker:agent-event' || !KEPT.has(item.payload.event.kind));
  const dropped = queue[index];
  if (dropped?.event !== 'worker:agent-event') {
    queue.splice(Math.max(0, index), 1);
    return;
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
  const text = textOf(item);
  if (!text?.growing) return false;
  for (let later = index + 1; later < queue.length; later++) {
    const next = textOf(queue[later]!);
    if (next?.stream === text.stream) return next.text.startsWith(text.text);
  }
  return false;
}

/** The thought or reply that an event carries, and whose it is. */
function textOf(item: Outgoing): { stream: string; text: string; growing: boolean } | null {
  if (item.event !== 'worker:agent-event') return null;
  const { roomId, agentId, event } = item.payload;
  switch (event.kind) {
    case 'thinking_delta':
    case 'thinking_final':
    case 'assistant_delta':
    case 'assistant_final': {
      const [stream, state] = event.kind.split('_');
      return { stream: `${roomId}:${agentId}:${stream}`, text: event.text, growing: state === 'delta' };
    }
    default:
      return null;
  }
}
