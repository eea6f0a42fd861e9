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

test.each([
  ['the system trusts', 'SSL_CERT_FILE'],
  ['the last start was told to trust', 'NODE_EXTRA_CA_CERTS'],
])('what %s holds for requests, sockets and the programs of agents', async (_, variable) => {
  const { createSecureContext } = tls;
  const home = mkdtempSync(join(tmpdir(), 'nuvra-certificates-'));
  const trusted = join(home, 'trusted.crt');
  writeFileSync(trusted, CERTIFICATE.cert);
  vi.stubEnv('HOME', home);
  vi.stubEnv(variable, trusted);
  const server = createServer(CERTIFICATE, (_request, response) => response.end()).listen(0, '127.0.0.1');
  const sockets = new Server(server);
  onTestFinished(async () => {
    tls.createSecureContext = createSecureContext;
    delete trustEnv.NODE_EXTRA_CA_CERTS;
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
  // A program that starts now reads this variable itself.
  expect(await tryAll()).toEqual([sentence, sentence, sentence, variable === 'NODE_EXTRA_CA_CERTS']);
  trustSystem();
  expect(await tryAll()).toEqual([true, true, true, true]);
});
