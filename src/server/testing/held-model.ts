import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** An answer in Anthropic's form that goes on only when it is told to. */
export interface HeldAnswer {
  say(text: string): void;
  end(): void;
  breakOff(): void;
  /** Settles when the connection has ended, from either side. */
  closed: Promise<unknown>;
}

function held(response: ServerResponse): HeldAnswer {
  const send = (event: object) => response.write(`data: ${JSON.stringify(event)}\n\n`);
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  return {
    say: (text) => send({ type: 'content_block_delta', delta: { text } }),
    end() {
      send({ type: 'message_stop' });
      response.end();
    },
    breakOff: () => response.end(),
    closed: once(response, 'close'),
  };
}

/** For what happens between two pieces of an answer, which a script can't wait for. */
export async function startHeldModel() {
  const server = createServer((request) => request.resume());
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** The answer to the next request. Call it before that is made. */
    next: async (): Promise<HeldAnswer> => held((await once(server, 'request'))[1]),
    stop() {
      server.close();
      server.closeAllConnections();
    },
  };
}
