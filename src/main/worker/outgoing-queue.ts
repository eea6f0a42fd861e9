import type { WorkerToServer } from '../../common/worker';

const MAX_QUEUE = 500;

type EventName = keyof WorkerToServer;
export type Outgoing = { [K in EventName]: { event: K; payload: Parameters<WorkerToServer[K]>[0] } }[EventName];

/** Adds an event that waits for the connection. A full queue loses texts that later ones repeat, then its oldest. */
export function enqueue(queue: Outgoing[], item: Outgoing): void {
  queue.push(item);
  if (queue.length > MAX_QUEUE) queue.splice(Math.max(0, queue.findIndex(isOutdated)), 1);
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
