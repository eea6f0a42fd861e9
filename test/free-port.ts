import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:net';

const FIRST = 20_000;
const COUNT = 6000;

async function listen(port: number): Promise<Server | null> {
  const server = createServer((visitor) => visitor.destroy()).listen(port, '127.0.0.1');
  return once(server, 'listening').then(
    () => server,
    () => null,
  );
}

/**
 * For a program that must be told its port, or must find it free again after a restart. The port lies below those that
 * the system hands out, and other tests keep off it because this process holds its twin until it ends.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST + randomInt(COUNT);
    const probe = (await listen(port + COUNT))?.unref() && (await listen(port));
    if (!probe) continue;
    await once(probe.close(), 'close');
    return port;
  }
}
