import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { freePort } from '../../../test/free-port';
import { httpServer } from '../../../test/http-server';
import { neverLeft } from './failure';

test.each([
  ['https', 'speaks no TLS', true],
  ['http', 'hangs up after it has read the request', false],
  ['http', 'isn’t there', true],
])('a request by %s to a server that %s has never left: %s', async (protocol, what, isSo) => {
  const server = httpServer(({ socket }) => socket.destroy()).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const port = what === 'isn’t there' ? await freePort() : (server.address() as AddressInfo).port;
  const error = await fetch(`${protocol}://127.0.0.1:${port}`, { method: 'POST', body: 'Hello' }).catch(
    (thrown) => thrown,
  );
  expect(neverLeft(error)).toBe(isSo);
});
