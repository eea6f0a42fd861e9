/** What holds for every screen. Together they take minutes, so each of two files opens some of them. */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { WAIT_MS } from '../test/limits';
import { type FullWorkspace, startFullWorkspace } from './full-workspace';
import { axeFaults, installProbes, keyboardFaults, layerFaults } from './screen-faults';
import { type Ids, openScreen, screensOf } from './screens';

/** For their names and patterns, before there is a workspace. */
export const PLANNED = screensOf(new Proxy({} as Ids, { get: () => 'id' }));
export const SIDEBAR = ':has(> nav[aria-label=Pages])';

/** Dialogs and menus by the screen that they open from: the names of the controls that lead to each. */
export const LAYERS: Record<string, string[]> = {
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

/** Opens these screens in a full workspace. All screens with the same tabs belong into one file. */
export function checkScreens(names: string[]) {
  let workspace: FullWorkspace | null;
  let page: Page;
  const errors: string[] = [];
  /** Whether each tab that any screen has shown was the chosen one at some time. */
  const tabs = new Map<string, boolean>();
  /** Where the titles begin, in pixels from the window's edge. */
  let columnLeft: number;

  const open = (wanted: string) => openScreen(page, workspace!.screens.find(({ name }) => name === wanted)!);
  /** Of the way back over the title, where there is one. */
  const titleLeft = () =>
    page
      .locator('main :is(nav[aria-label=Breadcrumb], h1)')
      .filter({ visible: true })
      .first()
      .evaluate((title) => title.getBoundingClientRect().left);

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
    // The same screen in every file, so that all screens agree.
    await open('machines');
    columnLeft = await titleLeft();
  }, 600_000);
  afterAll(() => workspace?.close());
  beforeEach(({ skip }) => {
    if (!workspace) skip('no registry to install the agent tools from');
  });

  async function noteTabs(): Promise<void> {
    const shown = await page.evaluate<
      [string, boolean][]
    >(`[...document.querySelectorAll('main [role=tab]')].map((tab) =>
      [tab.parentElement.ariaLabel + ': ' + tab.textContent.replace(/[^a-z]+$/i, ''), tab.ariaSelected === 'true'])`);
    for (const [name, isChosen] of shown) tabs.set(name, isChosen || Boolean(tabs.get(name)));
  }

  it.for(names)('%s has no errors, and suits screen readers and keys', async (name) => {
    await open(name);
    await noteTabs();
    if (!WITHOUT_COLUMN.test(name)) expect(await titleLeft()).toBe(columnLeft);
    const faults = [...(await axeFaults(page, { exclude: SIDEBAR })), ...(await keyboardFaults(page))];
    for (const way of LAYERS[name] ?? []) faults.push(...(await layerFaults(page, way.split(' › '))));
    expect([...faults, ...errors.splice(0)]).toEqual([]);
  });

  it('those are all their tabs', () => {
    expect([...tabs].filter(([, wasChosen]) => !wasChosen)).toEqual([]);
  });

  return { open, page: () => page, errors };
}
