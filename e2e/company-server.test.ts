/** A team's server with a certificate from the company's own authority, which its computers trust and Node doesn't know. */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { type AddressInfo, connect } from 'node:net';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CERTIFICATE } from '../test/certificate';
import { signIn, startDesktopApp } from './desktop-app';

test('whoever signs in there has this computer for their agents', async () => {
  const team = await startDesktopApp();
  const proxy = createServer(CERTIFICATE, (socket) => {
    const line = connect(Number(new URL(team.serverUrl).port), '127.0.0.1');
    for (const end of [socket, line]) end.on('error', () => {});
    socket.pipe(line).pipe(socket);
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const trusted = join(team.home, 'trusted.crt');
  writeFileSync(trusted, CERTIFICATE.cert);
  const app = await startDesktopApp({
    serverUrl: `https://localhost:${(proxy.address() as AddressInfo).port}`,
    env: {
      NODE_EXTRA_CA_CERTS: '',
      SSL_CERT_FILE: trusted,
      // Browsers have their own ways to learn of an authority.
      NUVRA_BROWSER_ARGS: '--remote-debugging-port=0 --ignore-certificate-errors',
    },
  });
  onTestFinished(async () => {
    await app.close();
    await team.close();
    proxy.close();
  });
  // For the requests of this test.
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0');
  await signIn(app, { email: 'ann@example.com', name: 'Ann' });
  const page = await app.page();
  await expect.poll(() => page.evaluate('ploveDesktop.worker.status()')).toMatchObject({ state: 'connected' });
});
