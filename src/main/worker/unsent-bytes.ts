import type { Socket } from 'socket.io-client';

export const MAX_UNSENT_BYTES = 128 * 1024;

/** What the network hasn't taken yet. The client hands everything to its WebSocket at once, so only that one knows. */
export const unsentBytes = (socket: Pick<Socket, 'io'>): number =>
  (socket.io.engine.transport as unknown as { ws?: { bufferedAmount: number } }).ws?.bufferedAmount ?? 0;
