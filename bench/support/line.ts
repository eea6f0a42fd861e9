import { once } from 'node:events';
import { connect, createServer, type Socket } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';

const PACKET = 1400;

/** A way to the server that counts what passes, and can be made as slow as a real one. */
export async function startLine(url: string) {
  const line = { mbits: Number.POSITIVE_INFINITY, delayMs: 0, bytesUp: 0, bytesDown: 0 };
  const open = new Set<Socket>();

  /** All connections in one direction share its speed; what doesn't fit waits with the sender. */
  function direction(count: 'bytesUp' | 'bytesDown') {
    let freeAt = 0;
    return async (from: Socket, to: Socket) => {
      for await (const chunk of from as AsyncIterable<Buffer>) {
        line[count] += chunk.length;
        if (line.mbits === Number.POSITIVE_INFINITY) {
          if (!to.write(chunk)) await once(to, 'drain');
          continue;
        }
        for (let at = 0; at < chunk.length; at += PACKET) {
          const packet = chunk.subarray(at, at + PACKET);
          const now = performance.now();
          freeAt = Math.max(freeAt, now) + packet.length / (line.mbits * 125);
          if (freeAt > now + 1) await delay(freeAt - now);
          setTimeout(() => to.write(packet), line.delayMs);
        }
      }
    };
  }
  const [up, down] = [direction('bytesUp'), direction('bytesDown')];

  const door = createServer((client) => {
    const server = connect(Number(new URL(url).port), '127.0.0.1');
    const end = () => {
      for (const socket of [client, server]) open.delete(socket.destroy());
    };
    for (const socket of [client, server]) open.add(socket.setNoDelay().on('close', end));
    up(client, server).catch(end);
    down(server, client).catch(end);
  });
  await once(door.listen(0, '127.0.0.1'), 'listening');
  return Object.assign(line, {
    url: `http://127.0.0.1:${(door.address() as { port: number }).port}`,
    close() {
      door.close();
      for (const socket of open) socket.destroy();
    },
  });
}
