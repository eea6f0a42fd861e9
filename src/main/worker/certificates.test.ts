import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import tls from 'node:tls';
import { promisify } from 'node:util';
import { Server } from 'socket.io';
import { io } from 'socket.io-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CERTIFICATE } from '../../../test/certificate';
import { removeFolder } from '../../../test/remove-folder';
import { trustEnv, trustSystem, untrustedSentence } from './certificates';
import { ownEnv } from './process';

/** A program reads nothing that comes after it. */
const DAMAGED = '-----BEGIN CERTIFICATE-----\nMIIB\n-----END CERTIFICATE-----\n';

/** Takes back what `trustSystem` has done to this process. */
function keepTrust(): void {
  const { createSecureContext } = tls;
  const newer = tls as { setDefaultCACertificates?: (certificates: readonly string[]) => void };
  onTestFinished(() => {
    tls.createSecureContext = createSecureContext;
    newer.setDefaultCACertificates?.(tls.rootCertificates);
    delete trustEnv.NODE_EXTRA_CA_CERTS;
  });
}

test.each([
  ['the system trusts', 'SSL_CERT_FILE', ''],
  ['the last start was told to trust', 'NODE_EXTRA_CA_CERTS', DAMAGED],
])('what %s holds for requests, sockets and the programs of agents', async (_, variable, before) => {
  keepTrust();
  const home = mkdtempSync(join(tmpdir(), 'nuvra-certificates-'));
  const trusted = join(home, 'trusted.crt');
  writeFileSync(trusted, before + CERTIFICATE.cert);
  vi.stubEnv('HOME', home);
  vi.stubEnv(variable, trusted);
  const server = createServer(CERTIFICATE, (_request, response) => response.end()).listen(0, '127.0.0.1');
  const sockets = new Server(server);
  onTestFinished(async () => {
    await sockets.close();
    removeFolder(home);
  });
  await once(server, 'listening');
  const url = `https://localhost:${(server.address() as AddressInfo).port}`;

  const request = () => fetch(url).then(({ ok }) => ok, untrustedSentence);
  const connect = (transport: 'websocket' | 'polling') =>
    new Promise((done) => {
      const socket = io(url, { transports: [transport], reconnection: false, forceNew: true });
      socket.on('connect_error', (error) => done(untrustedSentence(error)));
      socket.on('connect', () => done(socket.close().disconnected));
    });
  const program = `fetch('${url}').then(({ ok }) => console.log(ok), () => console.log(false))`;
  const runProgram = async () =>
    JSON.parse((await promisify(execFile)(process.execPath, ['-e', program], { env: ownEnv() })).stdout);
  const tryAll = () => Promise.all([request(), connect('websocket'), connect('polling'), runProgram()]);

  const sentence = expect.stringContaining("This computer doesn't trust the server (self-signed certificate).");
  expect(await tryAll()).toEqual([sentence, sentence, sentence, false]);
  trustSystem();
  expect(await tryAll()).toEqual([true, true, true, true]);
  // It isn't made out to this name.
  await expect(fetch(url.replace('localhost', '127.0.0.1'))).rejects.toMatchObject({
    cause: { code: 'ERR_TLS_CERT_ALTNAME_INVALID' },
  });
});

test('a folder in place of the file keeps nothing from starting', () => {
  keepTrust();
  const home = mkdtempSync(join(tmpdir(), 'nuvra-certificates-'));
  onTestFinished(() => removeFolder(home));
  vi.stubEnv('HOME', home);
  vi.stubEnv('NODE_EXTRA_CA_CERTS', home);
  trustSystem();
});
