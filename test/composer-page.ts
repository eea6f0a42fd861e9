/** A composer alone in a real browser, before a real server with a room and an agent. */
import type { BrowserContextOptions, Page } from 'playwright-core';
import { NEW_AGENT, playAgents } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import { buildPage } from './built-page';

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
  // The server and the build of the page run side by side: `buildPage` takes the promise and
  // awaits the address in it only once the build is done, so the two meet at `await building`.
  const starting = startTestServer();
  const building = buildPage('test/pages/composer', {
    server: starting,
    args: [
      '--disable-features=LocalNetworkAccessChecks',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
    ],
  });
  const server = await starting;
  const person = await server.person('Owner');
  const orgId = (await person.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const roomId = (await person.call('POST', '/rooms', { name: 'Session', orgId })).body.id;
  // The machine comes before the agent, which is created on it by its id.
  const machine = await playAgents(person, 'laptop');
  const agent = await person.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id });
  const agentId = agent.body.id;
  const { id, email, name, token } = person;
  const auth = { token, user: { id, email, name } };
  const built = await building;

  return {
    server,
    person,
    roomId,
    orgId,
    agentId,
    // `props` win over the three ids, so `{ agentId: 'x' }` changes the agent but keeps room and
    // team. They travel as JSON, which drops functions. `permissions` in `options` replace this
    // whole list, while `start` stands last and can't be replaced.
    async open(props = {}, options = {}) {
      const page = await built.open({
        permissions: ['clipboard-read', 'clipboard-write', 'microphone'],
        ...options,
        start: { auth, props: { roomId, orgId, agentId, ...props } },
      });
      await page.getByRole('textbox', { name: 'Message the agent' }).waitFor();
      return page;
    },
    // The browser goes first, so that none of its pages is still using the server when that
    // closes.
    async close() {
      await built.close();
      await server.close();
    },
  };
}
