import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { httpServer } from './http-server';

export type StubSlack = Awaited<ReturnType<typeof startStubSlack>>;

/**
 * Slack's webhook host on loopback. Under "/gone" it refuses, under "/moved" it redirects, under "/silent" it hangs up.
 * Under "/late" it takes the message, and answers nothing until it is to hang up.
 */
export async function startStubSlack() {
  const posts: { path: string; text: string }[] = [];
  /** So many of the next messages meet a server error. */
  const outage = { messages: 0 };
  const server = httpServer(async (request, response) => {
    const path = request.url!;
    const { text } = (await json(request)) as { text: string };
    if (path.startsWith('/silent')) return void request.socket.destroy();
    if (path.startsWith('/gone')) return void response.writeHead(404).end('no_service');
    if (path.startsWith('/moved')) return void response.writeHead(307, { Location: '/elsewhere' }).end();
    if (outage.messages > 0) {
      outage.messages--;
      return void response.writeHead(500).end();
    }
    posts.push({ path, text });
    if (!path.startsWith('/late')) response.end('ok');
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    posts,
    outage,
    hangUp: () => server.closeAllConnections(),
    stop: () => void server.close().closeAllConnections(),
  };
}
