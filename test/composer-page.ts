/** A composer alone in a real browser, before a real server with a room and an agent. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { servePages } from '../src/platform/chromium/page-server';
import { NEW_AGENT, playAgents } from '../src/server/rooms/test-room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/test-server';
import app from '../vite.config';

const root = resolve(import.meta.dirname, '..');

export interface ComposerPages {
  server: TestServer;
  person: TestPerson;
  roomId: string;
  orgId: string;
  agentId: string;
  /** A new window of the person, with the composer for the agent; `props` change what it is given. */
  open(props?: object, options?: BrowserContextOptions): Promise<Page>;
  close(): Promise<void>;
}

export async function startComposerPages(): Promise<ComposerPages> {
  const pages = mkdtempSync(join(tmpdir(), 'nuvra-composer-'));
  const built = build({
    configFile: false,
    logLevel: 'error',
    root: join(root, 'src/renderer/room/composer/test-page'),
    publicDir: join(root, 'src/renderer/public'),
    plugins: app.plugins,
    build: { outDir: pages, emptyOutDir: true, target: 'chrome120', reportCompressedSize: false },
  });
  const server = await startTestServer();
  const person = await server.person('Owner');
  const orgId = (await person.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const roomId = (await person.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  const machine = await playAgents(person, 'laptop');
  const agent = await person.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id });
  const agentId = agent.body.id;
  await built;

  // The server answers pages of this name only.
  const host = 'nuvra.localhost';
  const files = await servePages({ pages, host, serverOrigin: server.url });
  const browser = await chromium.launch({
    executablePath: process.env.NUVRA_BROWSER ?? '/usr/bin/chromium',
    args: [
      '--no-sandbox',
      `--host-resolver-rules=MAP ${host}:80 127.0.0.1:${files.port}`,
      '--disable-features=LocalNetworkAccessChecks',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  });
  const { id, email, name, token } = person;
  const auth = { token, user: { id, email, name } };

  return {
    server,
    person,
    roomId,
    orgId,
    agentId,
    async open(props = {}, options = {}) {
      const context = await browser.newContext({
        viewport: { width: 900, height: 700 },
        permissions: ['clipboard-read', 'clipboard-write', 'microphone'],
        ...options,
      });
      const page = await context.newPage();
      await page.addInitScript(`
        const silent = (known) => new Proxy(known, {
          get: (_, name) => name in known ? known[name] : name.startsWith('on') ? () => () => {} : async () => null,
        });
        const group = silent({});
        window.ploveDesktop = silent({
          platform: 'linux',
          launch: { serverUrl: '${server.url}', webUrl: '${server.url}', version: '0' },
          auth: group, settings: group, find: group, updates: group, offline: group, worker: group,
        });
        window.start = ${JSON.stringify({ auth, props: { roomId, orgId, agentId, ...props } })};`);
      await page.goto(`http://${host}/`);
      await page.getByRole('textbox', { name: 'Message the agent' }).waitFor();
      return page;
    },
    async close() {
      await browser.close();
      files.close();
      await server.close();
      rmSync(pages, { recursive: true, force: true });
    },
  };
}
