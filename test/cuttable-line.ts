/*
 * Forwards connections from one loopback port to the port that `leadTo` named last, in both
 * directions. A cut destroys the open sockets and turns new ones away until it is mended. Clients
 * must then connect again themselves, and `leadTo` must come before the first of them.
 */
import { connect, createServer, type Socket } from 'node:net';
import { freePort } from './free-port';

/** For tests: a connection to a server on loopback that can be cut and mended, as a laptop's to its network. */
export async function startCuttableLine() {
  const port = await freePort();
  const open = new Set<Socket>();
  let target = 0;
  let isCut = false;
  const door = createServer((client) => {
    if (isCut) return client.destroy();
    const server = connect(target, '127.0.0.1');
    for (const [from, to] of [
      [client, server],
      [server, client],
    ] as const) {
      open.add(from);
      // Without a listener an `error` would end the process. `close` follows it and takes the
      // other side down.
      from
        .on('error', () => {})
        .on('close', () => {
          open.delete(from);
          to.destroy();
        });
      from.pipe(to);
    }
  });
  await new Promise<void>((listening) => door.listen(port, '127.0.0.1', listening));
  return {
    url: `http://127.0.0.1:${port}`,
    leadTo: (url: string) => {
      target = Number(new URL(url).port);
    },
    cut() {
      isCut = true;
      for (const socket of open) socket.destroy();
    },
    mend() {
      isCut = false;
    },
    close() {
      for (const socket of open) socket.destroy();
      door.close();
    },
  };
}
