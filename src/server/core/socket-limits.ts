import type { IncomingMessage } from 'node:http';
import type { Namespace, Server as SocketServer } from 'socket.io';
import { Decoder, Encoder } from 'socket.io-parser';
import { hasTooManyValues } from './json-values';

const MAX_PACKETS_PER_POST = 10_000;

/** Type, count of attachments, namespace and id: the decoder reads these sign by sign, however long they are. */
const HEAD = /^\d(?:\d{1,2}-)?(?:\/[^,]{0,200}(?:,|$))?\d{0,16}(?=[[{]|$)/;

/** Packets are decoded before anybody is asked who they are. A throw closes the connection. */
class LimitedDecoder extends Decoder {
  override add(packet: unknown): void {
    if (typeof packet === 'string') {
      const head = HEAD.exec(packet);
      if (!head || hasTooManyValues(packet, head[0].length)) throw new Error('The packet is too large to read.');
    }
    super.add(packet);
  }
}

export const limitedParser = { Encoder, Decoder: LimitedDecoder };

interface PollingConnection {
  transport: { name: string; onData(payload: string | Buffer): void };
  close(discard: boolean): void;
}

/** With long polling one post carries many packets, and all are built before the first reaches the decoder. */
export function limitPolling(io: SocketServer): void {
  io.engine.on('connection', (connection: PollingConnection) => {
    const { transport } = connection;
    if (transport.name !== 'polling') return;
    const read = transport.onData.bind(transport);
    transport.onData = (payload) => {
      const packets = String(payload).split('\x1e', MAX_PACKETS_PER_POST + 1).length;
      if (packets > MAX_PACKETS_PER_POST) connection.close(true);
      else read(payload);
    };
  });
}

/** A handshake holds a token and little else. */
const MAX_BEFORE_SIGN_IN = 1 << 20;

/** Hangs up on whoever sends much before they are let in, while it arrives: a whole message costs before it is decoded. */
export function limitStrangers(io: SocketServer): void {
  /** The ids of the connections that were let in, and the requests that opened them. */
  const admitted = new Set<string | IncomingMessage>();
  const watch = (namespace: Namespace) =>
    namespace.on('connection', ({ conn }) => {
      if (admitted.has(conn.request) || conn.readyState === 'closed') return;
      const marks = [(conn as unknown as { id: string }).id, conn.request];
      for (const mark of marks) admitted.add(mark);
      conn.once('close', () => {
        for (const mark of marks) admitted.delete(mark);
      });
    });
  watch(io.sockets);
  io.on('new_namespace', watch);

  io.engine.use((request: IncomingMessage, _response: unknown, next: () => void) => {
    next();
    // A waiting poll brings nothing, and reading it would end it.
    if (request.method !== 'POST' && !request.headers.upgrade) return;
    const source = request.method === 'POST' ? request : request.socket;
    const id = new URLSearchParams(request.url?.split('?')[1]).get('sid');
    let size = 0;
    source.on('data', function count(chunk: Buffer | string) {
      size += chunk.length;
      if (size <= MAX_BEFORE_SIGN_IN) return;
      source.off('data', count);
      if (!admitted.has(id ?? request)) request.socket.destroy();
    });
  });
}
