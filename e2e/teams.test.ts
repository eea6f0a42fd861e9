/*
 * Follows two people and their agents through the session list, the wall of tiles and the offline
 * view. All tests share one app, one page and four rooms, and they build on each other: the run
 * finished in the second test supplies the text that later ones look for, and tiles put on the
 * wall stay there for the next test. The host acts over HTTP and a socket without a screen, so the
 * page can be watched reacting to someone else. The server is stopped in the last test, so nothing
 * that needs it can follow.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { RoomParticipant } from '../src/common/rooms';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { callAsPerson, onlineMachineId, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, showSessions, signIn } from './desktop-app';
import { addTeammate, storeMessages, type Teammate } from './teammate';

let bin: string | null;
let model: StubModel;
let app: DesktopApp;
let page: Page;
let host: Teammate;
let hostInRoom: Socket;
let agentId: string;
/**
 * Each presence event brings a full list, which replaces the one before.
 */
let participants: RoomParticipant[] = [];
/**
 * The keys serve as the rooms' names, and the setup fills in the ids.
 */
const rooms = { Payouts: '', Search: '', Invoices: '', Audit: '' };

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  model = await startStubModel();
  app = await startAppWithTools(bin, model.url, (home) => makeRepo(join(home, 'project'), { 'notes.txt': 'One\n' }));
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
  host = addTeammate(app, 'Host');
  const orgId: string = (await callAsPerson(app, 'POST', '/orgs', { name: 'Acme' })).org.id;
  const { code } = (await callAsPerson(app, 'POST', `/orgs/${orgId}/invites`, {})).invite;
  // The host has to belong to the organization before creating rooms in it.
  await host.call('POST', `/orgs/invites/${code}/join`, {});
  for (const name of Object.keys(rooms) as (keyof typeof rooms)[]) {
    // With approval asked for everything, a shell command in these rooms waits for a person, which
    // the second test relies on.
    rooms[name] = (await host.call('POST', '/rooms', { name, orgId, approvalMode: 'all' })).id;
  }
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'local', authMode: 'cli', seedContext: false };
  const place = { machineId: await onlineMachineId(app), repoPath: join(app.home, 'project') };
  await callAsPerson(app, 'POST', `/rooms/${rooms.Payouts}/open`, {});
  agentId = (await callAsPerson(app, 'POST', `/rooms/${rooms.Payouts}/agents`, { ...seat, ...place })).id;
  const line = { roomId: rooms.Payouts, agentId, role: 'assistant', status: 'done' } as const;
  storeMessages(
    app,
    Array.from({ length: 40 }, (_, n) => ({ ...line, role: n % 2 ? 'assistant' : 'user', content: `Line ${n}.` })),
  );
  hostInRoom = await host.socket({ roomId: rooms.Payouts });
  hostInRoom.on('presence', (present: RoomParticipant[]) => {
    participants = present;
  });
  await page.evaluate(`localStorage.setItem('plove:selectedWorkspace', '${orgId}')`);
}, 600_000);
afterAll(async () => {
  host?.close();
  await app?.close();
  model?.stop();
});
beforeEach(({ skip }) => {
  // Without the tools the setup returned early and left the app unset, so each test has to be
  // skipped before it touches it.
  if (!bin) skip('no registry to install the agent tools from');
});

const sidebar = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
const session = (id: string) => page.locator(`[data-session="${id}"]`);
const tile = (id: string) => page.locator(`[data-tile="${id}"]`);
/**
 * A missing key gives null, as JSON.parse turns null into null.
 */
const stored = (key: string) => page.evaluate(`JSON.parse(localStorage.getItem('${key}'))`);
/**
 * The app's own record of its first tab, which holds the route inside the app.
 */
const address = async () => ((await stored('plove.desktop.tabs')) as { hrefs: string[] }).hrefs[0];

it('goes back to the session used last, unless a notice or the address keeps the list', async () => {
  await showSessions(page);
  const lastId = (await page.locator('[data-session]').nth(2).getAttribute('data-session'))!;
  // By its id: the list may still be put in order.
  await session(lastId).getByRole('link').click();
  // An exact match on one id: no session may have been opened before this test.
  await expect.poll(() => stored('plove:recentTeams')).toEqual([lastId]);
  await showPage(page, '/dashboard');
  await expect.poll(address).toBe(`/room/${lastId}`);

  await showPage(page, `/dashboard?notice=${encodeURIComponent('<b>Left</b>')}`);
  // The notice must appear as literal text. Were it rendered as markup, the tags would not be
  // found on the page.
  await page.getByText('<b>Left</b>').waitFor();
  await session(rooms.Payouts).waitFor();
  // The notice has been dropped from the address, yet the list stays open and does not give way to
  // the last session.
  await expect.poll(address).toBe('/dashboard');

  await showSessions(page);
  await page.getByRole('button', { name: 'New session' }).click();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.poll(address).toMatch(/^\/dashboard\?all=1&org=/);
});

it('follows a run on Teams and Pulse, and lets it go on from a tile', async () => {
  const steps = new EventEmitter();
  // Both listeners exist before anything is emitted, because an emitter does not keep events for
  // those who come later. Each answer of the model then waits for its own signal, so the test
  // decides how long the agent counts as working.
  const [asks, ends] = [once(steps, 'ask'), once(steps, 'end')];
  model.play([() => asks.then(() => ({ shell: 'touch approved' })), () => ends.then(() => ({ say: 'All done.' }))]);
  hostInRoom.emit('plove-message', agentId, 'Make the file', null);
  await page.getByRole('button', { name: 'Working 1' }).waitFor();
  await sidebar('Pulse');
  await session(rooms.Payouts).getByText('1 working').waitFor();
  await page.getByText('2 people · 4 live sessions').waitFor();
  // Lets the model ask for its shell command, which turns the room from working to needing
  // approval.
  steps.emit('ask');
  await session(rooms.Payouts).getByText('Needs you').waitFor();
  await showSessions(page);
  await page.getByRole('button', { name: 'Needs you 1' }).waitFor();
  await session(rooms.Payouts).getByText('1 approval').waitFor();

  // Kept for the end of the test: looking at a room on the wall, or focusing it there, must not
  // count as using it last.
  const usedLast = await stored('plove:recentTeams');
  await showPage(page, `/wall?rooms=${rooms.Payouts},${rooms.Search}`);
  const payouts = tile(rooms.Payouts);
  await payouts.getByTitle('Message Bolt').waitFor();
  // Opening the wall must not put the keyboard focus inside a tile.
  expect(await page.evaluate('document.activeElement.closest("[data-tile]")')).toBeNull();
  await payouts.getByTitle('Message Bolt').click();
  await payouts.getByRole('button', { name: 'Allow once' }).click();
  // The file appears only if the command really ran after it was allowed from the tile.
  await expect.poll(() => existsSync(join(app.home, 'project', 'approved'))).toBe(true);

  // In front and back while the agent works: the same connection, transcript and draft.
  const opens: string[] = [];
  // Listens only from here on, after the wall has opened its rooms, so any entry would mean that
  // focusing opened a room again.
  page.on('request', (request) => request.url().endsWith('/open') && opens.push(request.url()));
  // The host and the page. Their socket ids are compared later, and a reconnection would show as a
  // changed id.
  await expect.poll(() => participants).toHaveLength(2);
  const sockets = participants.map(({ socketId }) => socketId);
  await payouts.getByLabel('Message the agent').fill('Half a thought');
  const scroller = `document.querySelector('[data-tile="${rooms.Payouts}"] [data-row]').closest('.overflow-y-auto')`;
  // Keeps the element itself, so that the later comparison is by identity: a transcript built anew
  // would look the same but be another node. `void` keeps the element from being sent back to the
  // test.
  await page.evaluate(`void (window.scroller = ${scroller})`);
  await payouts.getByRole('button', { name: 'Focus session' }).click();
  await payouts.locator('[data-section=agents]').waitFor();
  await page.getByRole('button', { name: 'Account menu', exact: true }).click();
  await page.getByRole('menu').waitFor();
  // The first Escape may close only the menu. The room has to stay in focus until the second.
  await page.keyboard.press('Escape');
  await page.getByRole('menu').waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Exit focus' }).waitFor();
  await page.keyboard.press('Escape');
  await payouts.getByRole('button', { name: 'Focus session' }).waitFor();
  // The run ends only now, so it was in progress during the whole trip into focus and back.
  steps.emit('end');
  await payouts.getByText('All done.').waitFor();
  expect(await page.evaluate(`window.scroller === ${scroller}`)).toBe(true);
  await expect.poll(() => payouts.getByLabel('Message the agent').inputValue()).toBe('Half a thought');
  expect(participants.map(({ socketId }) => socketId)).toEqual(sockets);
  expect(opens).toEqual([]);
  expect(await stored('plove:recentTeams')).toEqual(usedLast);
});

it('keeps the reader’s place when a room is focused side by side, and has the room’s drawers there', async () => {
  // A second agent, on another backend and in a repository of its own, gives the focused room two
  // agents to set side by side.
  const seat = { label: 'Patch', backend: 'codex', runtime: 'local', authMode: 'cli', seedContext: false };
  const place = { machineId: await onlineMachineId(app), repoPath: join(app.home, 'other') };
  makeRepo(place.repoPath, { 'notes.txt': 'One\n' });
  await callAsPerson(app, 'POST', `/rooms/${rooms.Payouts}/agents`, { ...seat, ...place });
  const payouts = tile(rooms.Payouts);
  await payouts.getByTitle('Message Patch').waitFor();
  const scroller = `document.querySelector('[data-tile="${rooms.Payouts}"] [data-row]').closest('.overflow-y-auto')`;
  await page.evaluate(`new Promise((scrolled) => {
    ${scroller}.addEventListener('scroll', scrolled, { once: true });
    ${scroller}.dispatchEvent(new WheelEvent('wheel', { deltaY: -1 }));
    ${scroller}.scrollTop = 0;
  })`);
  // The element is looked up again at each poll, since focusing may show another one. Being near
  // the top is not enough: the first line must also be present in the transcript.
  const showsFirstLine = () =>
    page.evaluate(`${scroller}.scrollTop < 100 && ${scroller}.textContent.includes('Line 0.')`);
  await expect.poll(showsFirstLine).toBe(true);

  await payouts.getByRole('button', { name: 'Focus session' }).click();
  await payouts.getByRole('region', { name: 'Patch' }).waitFor();
  // The place must survive the way into focus, and the same check is made after the way back.
  await expect.poll(showsFirstLine).toBe(true);
  await payouts.getByRole('button', { name: 'More room actions' }).click();
  await page.getByRole('menuitem', { name: 'Session settings' }).click();
  await page.getByRole('button', { name: 'Access & sharing' }).click();
  await page.getByRole('button', { name: /^Members and roles/ }).click();
  const roster = page.getByRole('complementary', { name: 'Members' });
  // The address belongs to the host's account, so the drawer lists the other member of the room
  // too.
  await roster.getByText('host@example.com').waitFor();
  await page.keyboard.press('Escape');
  await roster.waitFor({ state: 'detached' });
  await payouts.getByRole('button', { name: 'Back to wall' }).click();
  await payouts.getByRole('button', { name: 'Focus session' }).waitFor();
  await expect.poll(showsFirstLine).toBe(true);
});

it('shows its menus in full screen', async () => {
  await page.getByRole('button', { name: 'Enter fullscreen' }).click();
  await page.getByRole('button', { name: 'Exit fullscreen' }).waitFor();
  await page.getByRole('button', { name: 'Account menu', exact: true }).click();
  // In full screen the browser paints the fullscreen element with its content and little else, so
  // a menu attached elsewhere in the page would be open but unseen.
  await page.locator(':fullscreen').getByRole('menu').waitFor();
  await page.getByRole('button', { name: 'Exit fullscreen' }).click();
  await page.getByRole('button', { name: 'Enter fullscreen' }).waitFor();
  await page.getByRole('button', { name: 'Add session' }).click();
  // Puts Invoices on the wall, where the next test takes it away.
  await page.getByRole('dialog').getByRole('button', { name: 'Invoices' }).click();
  await tile(rooms.Invoices).getByRole('heading', { name: 'Invoices' }).waitFor();
});

it('opens hidden tiles, refuses odd ids one by one, and loses rooms that are taken away or archived', async () => {
  await page.evaluate(`localStorage.setItem('plove:boardFocusRoomId', '${rooms.Search}')`);
  await showPage(page, `/wall?rooms=../x,${'y'.repeat(5000)},nowhere`);
  // Reads the text without asking for visibility, because another room is in focus and this tile
  // may be hidden behind it.
  await expect.poll(() => tile(rooms.Payouts).textContent()).toContain('All done.');
  await page.getByRole('button', { name: 'Exit focus' }).click();
  // One refusal for each of the three ids, so a bad one does not take the others or the good tiles
  // with it.
  await expect.poll(() => page.getByText('Can’t join this session').count()).toBe(3);
  // The next button becomes the first once a tile is gone, so the loop always takes the first.
  for (let left = 3; left > 0; left--) await page.getByRole('button', { name: 'Remove', exact: true }).first().click();

  // Of the people present, the one who is not the host is the person using the page.
  const me = participants.find(({ userId }) => userId !== host.id)!;
  await host.call('POST', `/rooms/${rooms.Invoices}/members/remove`, { userId: me.userId });
  await tile(rooms.Invoices).waitFor({ state: 'detached' });
  await expect.poll(address).toBe('/wall');

  await showSessions(page);
  await page.getByRole('button', { name: 'Archive Search' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Archive' }).click();
  await page.getByText('Session archived').waitFor();
  // Search was on the wall as well, and archiving it has to remove it from the stored board, not
  // just from the list.
  await expect.poll(() => stored('plove:boardRoomIds')).toEqual([rooms.Payouts]);
  await page.getByRole('button', { name: 'Archived 1' }).waitFor();
});

it('shows the offline copies and says why, while the server is down', async () => {
  // From here on, what the page shows of the rooms has to come from what it already holds.
  await app.stopServer();
  await showSessions(page);
  await session(rooms.Audit).waitFor();
  await page.locator('main').getByRole('button', { name: 'Try again' }).waitFor();
  await sidebar('Wall');
  // The transcript is still readable, down to the answer the agent gave in the second test.
  await tile(rooms.Payouts).getByText('All done.').waitFor();

  await showPage(page, `/wall?rooms=${rooms.Audit}`);
  await tile(rooms.Audit).getByRole('button', { name: 'Focus session' }).click();
  await page.getByRole('navigation', { name: 'Pinned sessions' }).getByRole('button', { name: 'Payouts' }).waitFor();
  // Of this room only the list has told, which names no role.
  await page.getByRole('button', { name: 'More room actions' }).click();
  await page.getByRole('menuitem', { name: 'Session settings' }).click();
  // Settings depend on what the server says about the room, so the page explains the wait and does
  // not show an empty form.
  await page.getByText('Waiting for the server to open this session…').waitFor();
});
