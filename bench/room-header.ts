/*
 * Measures what opening things from a room's header costs when the room has 4,000 messages and 200
 * people, and how long a whole export holds up the server. The first part runs in the desktop app:
 * it presses buttons and checks both the time to the first painted frame and that no part of the
 * transcript was rendered again. The second starts a server in this process and watches the event
 * loop they share. They run one after the other, so the app is closed before the loop is watched.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { Page } from 'playwright-core';
import { callAsPerson, onlineMachineId, openAgentChat } from '../e2e/agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import { storeMessages, withStore } from '../e2e/teammate';
import { createPerson } from '../src/server/accounts/people';
import type * as Transactions from '../src/server/core/transaction';
import type * as Messages from '../src/server/runs/messages';
import type * as TestServers from '../src/server/testing/server';
import { openServerModules } from './load/server-modules';
import { painted } from './support/long-tasks';
import { renderedBy } from './support/rendered-by';

const MESSAGES = 4000;
const MEMBERS = 200;
const PAINT_MS = 100;
const EXPORTED = 20_000;
const HELD_MS = 50;

const within = (name: string, ms: number, limit: number) => ({
  name,
  value: `${ms.toFixed(0)} ms`,
  limit: `${limit} ms`,
  ok: ms <= limit,
});

/**
 * Users and agent take turns, starting with the user. The step number in front makes each message
 * recognisable, which the wait for the last one relies on.
 */
const history = (count: number, roomId: string, agentId: string): Messages.NewMessage[] =>
  Array.from({ length: count }, (_, n) => ({
    roomId,
    agentId,
    role: n % 2 ? 'assistant' : 'user',
    content: `Step ${n}: ${'the payout is tried again after a pause. '.repeat(8)}`,
  }));

async function createLargeRoom(app: DesktopApp): Promise<string> {
  const roomId: string = (await callAsPerson(app, 'POST', '/rooms', { name: 'Large' })).id;
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'local', authMode: 'cli', repoPath: app.home };
  const agent = await callAsPerson(app, 'POST', `/rooms/${roomId}/agents`, {
    ...seat,
    machineId: await onlineMachineId(app),
  });
  storeMessages(app, history(MESSAGES, roomId, agent.id));
  // Adds 199 people; with the owner that makes the 200 by which the button in the header is found
  // later.
  withStore(app, ({ db }) => {
    const add = db.prepare(
      "INSERT INTO room_members (room_id, person_id, role, invited, joined_at) VALUES (?, ?, 'editor', 1, ?)",
    );
    for (let n = 1; n < MEMBERS; n++) {
      add.run(
        roomId,
        createPerson(db, { email: `member-${n}@example.com`, name: `Member ${n}`, password: 'none' })!.id,
        n,
      );
    }
  });
  return roomId;
}

/** From the press on a button to the first frame that shows `selector`, and the transcript's rows rendered meanwhile. */
async function opening(page: Page, what: string, button: string, selector: string) {
  // Set from inside the callback, because renderedBy itself returns the count of rendered
  // elements.
  let ms = 0;
  const rows = await renderedBy(page, '[data-row] *', async () => {
    // The button is found by the start of its label, or of its text where it has no label. The
    // loop waits for a paint before it looks for the selector, so the time includes at least one
    // frame, even if the element is there right after the click.
    ms = await page.evaluate<number>(`(async () => {
      const button = [...document.querySelectorAll('button')].find((each) => (each.ariaLabel ?? each.textContent).startsWith('${button}'));
      const start = performance.now();
      button.click();
      do { ${painted} } while (!document.querySelector('${selector}'));
      return performance.now() - start;
    })()`);
  });
  // The limit for the transcript is exactly 0: a single element rendered again fails the row,
  // however fast the opening was.
  return [
    within(`${what}, painted`, ms, PAINT_MS),
    { name: `${what}, elements of the transcript rendered`, value: String(rows), limit: '0', ok: rows === 0 },
  ];
}

async function inTheApp() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    await showPage(page, `/room/${await createLargeRoom(app)}`);
    await openAgentChat(page);
    // The newest message has to be on the screen first, as rows still being rendered would count
    // against the first opening.
    await page
      .getByText(`Step ${MESSAGES - 1}:`)
      .last()
      .waitFor();
    const figures = await opening(page, `the list of ${MEMBERS} people`, `${MEMBERS} people`, '[role=dialog] input');
    // Closes the list of people before the next button is pressed.
    await page.keyboard.press('Escape');
    figures.push(...(await opening(page, 'the header’s menu', 'More room actions', '[role=menu]')));
    figures.push(...(await opening(page, 'the settings', 'Session settings', '[aria-modal] select')));
    // Only a step on the way to the roster, so it isn't measured.
    await page.getByRole('button', { name: 'Access & sharing' }).click();
    figures.push(...(await opening(page, 'the roster', 'Members and roles', '[aria-label=Members] [role=listitem]')));
    return figures;
  } finally {
    await app.close();
  }
}

async function wholeExport() {
  const { load, close } = await openServerModules();
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer();
  try {
    const { transaction } = await load<typeof Transactions>('core/transaction');
    const { addMessage } = await load<typeof Messages>('runs/messages');
    const owner = await server.person('Owner');
    const roomId: string = (await owner.call('POST', '/rooms', { name: 'Large' })).body.id;
    transaction(server.ctx, () => history(EXPORTED, roomId, 'agent').map((message) => addMessage(server.ctx, message)));
    // Loads the room once before the monitor is on, so the work of a first request stays out of
    // the figure.
    await owner.call('GET', `/rooms/${roomId}`);
    // Samples the loop every millisecond and records delays in nanoseconds, which is why the
    // maximum is divided by a million below: 20,000,000 become 20 ms.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const headers = { Authorization: `Bearer ${owner.token}` };
    const response = await fetch(`${server.url}/api/rooms/${roomId}/export?whole=1`, { headers });
    // A refused export would be short and leave the loop free, and so would pass the limit without
    // having measured anything.
    if (!response.ok) throw new Error(await response.text());
    // Dropped as it comes: the reader shares the server's loop.
    await response.body!.pipeTo(new WritableStream());
    return within(`the server’s loop held by the whole export of ${EXPORTED} messages`, delay.max / 1e6, HELD_MS);
  } finally {
    await server.close();
    await close();
  }
}

/** What the header opens, in a large room. */
export const run = async () => [...(await inTheApp()), await wholeExport()];
