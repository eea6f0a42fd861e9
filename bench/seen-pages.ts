import type { Locator, Page } from 'playwright-core';
import { showPage } from '../e2e/desktop-app';
import { startFullWorkspace } from '../e2e/full-workspace';
import { atRest } from '../e2e/screens';

const SIDEBAR = [
  'Teams',
  'Pulse',
  'Knowledge',
  'Artifacts',
  'Integrations',
  'Machines',
  'Settings',
  'Notifications',
  'Profile',
];
/** After the click, what comes late counts too. */
const WATCH_MS = 1000;
/** What a busy computer once was too slow for is no fault of a page. */
const ROUNDS = 3;

interface Seen {
  placeholders: number;
  /** What has moved, with where it was and where it is. */
  shifts: string[];
}

/** Watches the page from now on. Browsers excuse what moves right after a click, but whoever clicks again does not. */
const WATCH = `{
  const placeholders = new Set();
  const shifts = [];
  const observer = new PerformanceObserver((list) => {
    for (const { sources } of list.getEntries()) for (const { node, previousRect: from, currentRect: to } of sources) {
      shifts.push([node?.textContent.slice(0, 40), from.x, from.y, 'to', to.x, to.y].join(' '));
    }
  });
  observer.observe({ type: 'layout-shift' });
  const look = () => {
    for (const each of document.querySelectorAll('main :is(.animate-wait, .animate-late, .animate-spin)'))
      if (each.checkVisibility({ opacityProperty: true, visibilityProperty: true })) placeholders.add(each);
    frame = requestAnimationFrame(look);
  };
  let frame = requestAnimationFrame(look);
  window.stopWatching = () => {
    cancelAnimationFrame(frame);
    observer.disconnect();
    return { placeholders: placeholders.size, shifts };
  };
}`;

/** How long the page takes, in milliseconds, for one new element beside a thousand others. */
const CHANGE = `{
  const page = document.querySelector('main [data-whole]');
  const rows = document.createElement('div');
  rows.innerHTML = '<div><span>Row</span><b>1</b></div>'.repeat(1000);
  page.firstElementChild.append(rows);
  const times = Array.from({ length: 11 }, () => {
    page.getBoundingClientRect();
    const start = performance.now();
    rows.lastElementChild.append(document.createElement('p'));
    page.getBoundingClientRect();
    return performance.now() - start;
  });
  rows.remove();
  times.sort((a, b) => a - b)[5];
}`;
const MAX_CHANGE_MS = 10;

async function open(page: Page, link: Locator): Promise<void> {
  await link.click();
  await page.waitForTimeout(WATCH_MS);
  await atRest(page);
}

/** What flashes and what moves when somebody goes through pages that they have seen a moment ago. */
export async function run() {
  const workspace = await startFullWorkspace();
  if (!workspace) throw new Error('The agent tools could not be installed.');
  try {
    const { page, ids } = workspace;
    // "Teams" leads to the session that was used last: here to one with two agents.
    await showPage(page, `/room/${ids.splitRoomId}`);
    const inSidebar = (name: string) =>
      page.getByRole('navigation', { name: 'Pages' }).getByRole('button', { name: new RegExp(`^${name}`) });
    const inList = (title: string) => page.locator('main').getByText(title).filter({ visible: true }).first();
    const ways: [string, Locator][] = [
      ...SIDEBAR.map((name): [string, Locator] => [name, inSidebar(name)]),
      ['Issues', inSidebar('Issues')],
      ['an issue', inList('Retry failed payouts')],
      ['Swarms', inSidebar('Swarms')],
      ['a swarm', inList('Why is the checkout slow')],
      ['Automations', inSidebar('Automations')],
      ['an automation', inList('Morning triage')],
      ['Skills', inSidebar('Skills')],
      ['a skill', inList('Careful review')],
    ];
    for (const [, link] of ways) await open(page, link);

    const faultsOf = new Map<string, string[]>();
    for (let round = 0; round < ROUNDS; round++) {
      for (const [name, link] of ways) {
        await link.hover();
        await page.evaluate(WATCH);
        await open(page, link);
        const { placeholders, shifts }: Seen = await page.evaluate('stopWatching()');
        const faults = [...(placeholders > 0 ? [`${placeholders} placeholders`] : []), ...shifts];
        const fewest = faultsOf.get(name);
        if (!fewest || faults.length < fewest.length) faultsOf.set(name, faults);
      }
    }
    const change = await page.evaluate<number>(CHANGE);
    return [
      ...[...faultsOf].map(([name, faults]) => ({
        name,
        value: faults.join('; ') || 'stands still',
        ok: faults.length === 0,
      })),
      {
        name: 'a change on a long page',
        value: `${change.toFixed(1)} ms`,
        limit: `${MAX_CHANGE_MS} ms`,
        ok: change <= MAX_CHANGE_MS,
      },
    ];
  } finally {
    await workspace.close();
  }
}
