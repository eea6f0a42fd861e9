import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { findPage, PAGES } from '../src/renderer/navigation/pages';
import { WAIT_MS } from '../test/limits';
import { showPage } from './desktop-app';
import { type FullWorkspace, startFullWorkspace } from './full-workspace';
import { axeFaults, installProbes, keyboardFaults, layerFaults } from './screen-faults';
import { atRest, type Ids, openScreen, screensOf } from './screens';

/** For their names and patterns, before there is a workspace. */
const PLANNED = screensOf(new Proxy({} as Ids, { get: () => 'id' }));
const SIDEBAR = ':has(> nav[aria-label=Pages])';

/** Dialogs and menus by the screen that they open from: the names of the controls that lead to each. */
const LAYERS: Record<string, string[]> = {
  teams: ['Account menu', 'Archive Support'],
  'room-space': ['Payouts — team menu', 'Payouts — team menu › Invite members', 'Space options', 'Add to prompt'],
  'room-agent': [
    'Choose model',
    'More room actions',
    'More room actions › Session settings',
    'More room actions › Session settings › Agents',
    'More room actions › Session settings › Access',
    'More room actions › Session settings › Integrations',
    'Open doc',
  ],
  'room-split': ['Visible agents'],
  issue: ['Delete'],
  'swarm-agents': ['@orchestrator'],
  'report-runs': ['Preview week.txt'],
  wall: ['Add session'],
  'ardix-thread': ['Why this answer'],
  'knowledge-memories': ['New memory', 'Pay within a day'],
  skills: ['Import'],
  doc: ['Share doc'],
  'integrations-marketplace': ['.*PostHog'],
  machines: ['Add machine', '.*, Online'],
};

/** Screens that fill the window, or say one sentence in its middle. All others share one column. */
const WITHOUT_COLUMN = /^(room-.*|add-agent|pull-.*|wall|ardix.*|doc|doc-versions|invite|team-invite|not-found)$/;

let workspace: FullWorkspace | null;
let page: Page;
const errors: string[] = [];
/** Whether each tab that any screen has shown was the chosen one at some time. */
const tabs = new Map<string, boolean>();
/** Where the titles begin, in pixels from the window's edge. */
let columnLeft: number | undefined;

beforeAll(async () => {
  workspace = await startFullWorkspace();
  if (!workspace) return;
  page = workspace.page;
  page.setDefaultTimeout(WAIT_MS);
  await installProbes(page);
  // A page that is being left may complain of the requests that this cuts off.
  page.on('framenavigated', (frame) => frame === page.mainFrame() && errors.splice(0));
  page.on('pageerror', (error) => errors.push(String(error)));
  page.on('console', (message) => {
    // The browser itself reports the refusal of the invites that were never made.
    const { url } = message.location();
    if (message.type() === 'error' && !url.endsWith('/unknown/join')) errors.push(`${message.text()} (${url})`);
  });
}, 600_000);
afterAll(() => workspace?.close());
beforeEach(({ skip }) => {
  if (!workspace) skip('no registry to install the agent tools from');
});

const open = (wanted: string) => openScreen(page, workspace!.screens.find(({ name }) => name === wanted)!);

async function noteTabs(): Promise<void> {
  const shown = await page.evaluate<[string, boolean][]>(`[...document.querySelectorAll('main [role=tab]')].map((tab) =>
    [tab.parentElement.ariaLabel + ': ' + tab.textContent.replace(/[^a-z]+$/i, ''), tab.ariaSelected === 'true'])`);
  for (const [name, isChosen] of shown) tabs.set(name, isChosen || Boolean(tabs.get(name)));
}

/** Of the way back over the title, where there is one. */
const titleLeft = () =>
  page
    .locator('main :is(nav[aria-label=Breadcrumb], h1)')
    .filter({ visible: true })
    .first()
    .evaluate((title) => title.getBoundingClientRect().left);

it.for(PLANNED.map(({ name }) => name))('%s has no errors, and suits screen readers and keys', async (name) => {
  await open(name);
  await noteTabs();
  if (!WITHOUT_COLUMN.test(name)) {
    const left = await titleLeft();
    columnLeft ??= left;
    expect(left).toBe(columnLeft);
  }
  const faults = [...(await axeFaults(page, { exclude: SIDEBAR })), ...(await keyboardFaults(page))];
  for (const way of LAYERS[name] ?? []) faults.push(...(await layerFaults(page, way.split(' › '))));
  expect([...faults, ...errors.splice(0)]).toEqual([]);
});

it('those are all routes, and all their tabs', () => {
  const opened = PLANNED.map(({ href }) => findPage(href.split('?')[0]!));
  expect(PAGES.filter((route) => !route.redirect && !opened.includes(route))).toEqual([]);
  expect(opened).toContain(undefined);
  expect([...tabs].filter(([, wasChosen]) => !wasChosen)).toEqual([]);
  expect(PLANNED.map(({ name }) => name)).toEqual(expect.arrayContaining(Object.keys(LAYERS)));
});

it.for(PAGES.filter(({ redirect }) => redirect))('$pattern leads on to $redirect', async ({ pattern, label }) => {
  // Without the query, the list of sessions would go on to the one used last.
  await showPage(page, `${pattern}?all=1`);
  await page.locator('main').getByRole('heading', { name: label }).first().waitFor();
  await atRest(page);
  expect(errors.splice(0)).toEqual([]);
});

it('the sidebar suits screen readers and keys, and the arrows move through tabs and menus', async () => {
  await open('knowledge-overview');
  expect([...(await axeFaults(page, { include: SIDEBAR })), ...(await keyboardFaults(page, SIDEBAR))]).toEqual([]);

  await page.getByRole('tab', { name: 'Overview' }).press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Workspace & repos', selected: true }).waitFor();

  await page.getByRole('button', { name: 'Account menu' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Profile' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.locator('main').getByRole('heading', { name: 'Machines' }).first().waitFor();
});

it('a line of a pull request takes a comment by keys alone', async () => {
  await open('pull-files');
  await page.getByRole('group', { name: 'Changed lines' }).focus();
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
  const comment = page.getByLabel('Comment on retry-policy.ts:2').and(page.locator(':focus'));
  expect(await comment.inputValue()).toBe('');
});
