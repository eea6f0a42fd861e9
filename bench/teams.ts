/*
 * Measures the desktop app with a workspace of many sessions and people: the longest task while
 * screens open, scroll and are searched, and how many elements a poll, a change or a streamed
 * piece renders again. `run` walks one page through the list, the grid, Pulse and the wall in that
 * order, and each step relies on the screen that the one before left on view. Times go through
 * `taskFigure`, which keeps the best round, and counts through `countFigure`. The same teammate
 * serves all the steps and makes the changes that the page has to show.
 */
import type { Page } from 'playwright-core';
import { type DesktopApp, showPage, showSessions, signIn, startDesktopApp } from '../e2e/desktop-app';
import { storeMessages, type Teammate } from '../e2e/teammate';
import type { RunPromptPayload } from '../src/common/worker';
import { addBusyWorkspace } from './support/busy-workspace';
import { longestTask } from './support/long-tasks';
import { addPlayedAgent } from './support/played-agent';
import { renderedBy } from './support/rendered-by';

const SESSIONS = 1000;
const PEOPLE = 200;
const TILES = 8;
const MESSAGES = 500;
const PIECE_MS = 50;
const TASK_MS = 50;
const POLL_MS = 5000;
/** Other programs can only add to what we cost, so the best round counts. */
const ROUNDS = 3;

const HELPERS = `
  const frame = () => new Promise(requestAnimationFrame);
  const shown = () => document.querySelector('[data-session]');`;
/**
 * Goes down 120 times 75 px, 9000 px in all, then back to the top, so that the next round starts
 * from the same place.
 */
const SCROLL = `const view = shown().closest('.overflow-y-auto');
  for (let n = 0; n < 120; n++) { view.scrollTop += 75; await frame(); }
  view.scrollTop = 0;`;

/**
 * `measure` may run three times, so it must leave the page as it found it. 0 stands for no long
 * task at all and ends the rounds early, since nothing can beat it. Rounds of 72, 61 and 66 ms
 * give 61 ms, which is over the limit.
 */
async function taskFigure(name: string, measure: () => Promise<number>) {
  let best = Infinity;
  for (let round = 0; round < ROUNDS && best > 0; round++) best = Math.min(best, await measure());
  const value = best === 0 ? `under ${TASK_MS} ms` : `${Math.round(best)} ms`;
  return { name: `longest task ${name}`, value, limit: `${TASK_MS} ms`, ok: best <= TASK_MS };
}

const countFigure = (name: string, value: number, limit: number) => ({
  name,
  value: `${value}`,
  limit: `${limit}`,
  ok: value <= limit,
});

/** The screen on view is left and opened again, scrolled, and polled. */
async function screenFigures(page: Page, teammate: Teammate, name: string) {
  await page.locator('[data-session]').first().waitFor();
  const opening = await taskFigure(`while ${name} of ${SESSIONS} sessions opens`, async () => {
    await page.getByRole('button', { name: 'Profile', exact: true }).click();
    // The old rows must be gone first, or the loop that waits for a row would end at once on one
    // of them.
    await page.locator('[data-session]').first().waitFor({ state: 'detached' });
    // Not awaited here: it ends only when a row is back, and that takes the key press below. The
    // pause lets the watch begin before the key.
    const opened = longestTask(page, `${HELPERS} while (!shown()) await frame();`);
    await page.waitForTimeout(300);
    await page.keyboard.press('Control+[');
    return opened;
  });
  const scrolling = await taskFigure('while it scrolls', () => longestTask(page, HELPERS + SCROLL));
  // Half a second longer than `POLL_MS`, so that a poll falls into the wait and its answer has
  // time to be drawn.
  const poll = () => page.waitForTimeout(POLL_MS + 500);
  const byNothing = await renderedBy(page, '[data-session]', poll);
  const roomId = (await page.locator('[data-session]').first().getAttribute('data-session'))!;
  // Joining the first room as the teammate is the change of one session; the poll after it may
  // render that row and no other.
  const byChange = await renderedBy(page, '[data-session]', () => teammate.socket({ roomId }).then(poll));
  teammate.close();
  return [
    opening,
    scrolling,
    countFigure('sessions that an unchanged poll renders', byNothing, 0),
    countFigure('sessions that a change of one renders', byChange, 1),
  ];
}

/** Letters are typed into the find bar, the first ones while the rows out of view are still read. */
async function searchFigure(page: Page) {
  return taskFigure(`while ${SESSIONS} sessions are searched for some words`, async () => {
    await page.keyboard.press('Control+f');
    await page.locator('[aria-label="Find in page"]:focus').waitFor();
    // The watch starts before the typing and outlasts it: ten letters at 80 ms take about 0.8 of
    // its 3 seconds.
    const task = longestTask(page, 'await new Promise((done) => setTimeout(done, 3000));');
    await page.keyboard.type('session 99', { delay: 80 });
    const longest = await task;
    // Session 99 and sessions 990 to 999 match, 11 in all, so this count shows that the search has
    // reached every row.
    await page.getByRole('status').getByText('/11').waitFor();
    await page.keyboard.press('Escape');
    return longest;
  });
}

/** A room whose agent has begun a run; `stream` sends its next piece. */
async function addStreamingRoom(app: DesktopApp, teammate: Teammate, orgId: string, n: number) {
  const roomId: string = (await teammate.call('POST', '/rooms', { name: `Tile ${n}`, orgId })).id;
  const { machine, agentId } = await addPlayedAgent(teammate, roomId, `laptop${n}`);
  const own = { roomId, agentId, status: 'done' } as const;
  storeMessages(
    app,
    Array.from({ length: MESSAGES }, (_, k) => ({
      ...own,
      role: k % 2 ? 'assistant' : 'user',
      content: `Step **${k}**.`,
    })),
  );
  (await teammate.socket({ roomId })).emit('plove-message', agentId, 'Go on', null);
  // No await stands between the message and this listener, so the prompt can't arrive before
  // anyone listens. Its run id has to go into each event of `stream`.
  const { runId } = await new Promise<RunPromptPayload>((asked) => machine.once('worker:run-prompt', asked));
  let text = '';
  // Each event carries the whole text so far, not just the new piece. A paragraph starts when the
  // length is less than 12 past a multiple of 400: the first piece makes 18 characters, later ones
  // add 12 each, and at 402 the next break comes. As a piece is 12 long, no break is stepped over.
  const stream = () => {
    text += text.length % 400 < 12 ? 'once.\n\nEach `key` ' : 'it **pays** ';
    machine.emit('worker:agent-event', { roomId, agentId, runId, event: { kind: 'assistant_delta', text } });
  };
  return { roomId, stream };
}

async function wallFigures(app: DesktopApp, page: Page, teammate: Teammate, orgId: string) {
  const rooms: Awaited<ReturnType<typeof addStreamingRoom>>[] = [];
  for (let n = 0; n < TILES; n++) rooms.push(await addStreamingRoom(app, teammate, orgId, n));
  await showPage(page, `/wall?rooms=${rooms.map(({ roomId }) => roomId)}`);
  for (const { roomId } of rooms) await page.locator(`[data-tile="${roomId}"]`).getByTitle('Message Bolt').click();
  const streamAll = () => {
    for (const { stream } of rooms) stream();
  };
  // One piece goes out before the count, so that `byPiece` sees a reply that grows and not the
  // rows of a new one.
  streamAll();
  await page.getByLabel('Message the agent').first().click();
  const byPiece = await renderedBy(page, '[data-tile] :is([data-row] > *, header, textarea)', async () => streamAll());

  // From here each tile gets 20 pieces a second. The 44 characters typed below take about 3.5 of
  // the 4 seconds watched.
  const timer = setInterval(streamAll, PIECE_MS);
  try {
    const typing = await taskFigure(`while typing in one of ${TILES} streaming tiles`, async () => {
      const task = longestTask(page, 'await new Promise((done) => setTimeout(done, 4000));');
      await page.keyboard.type('Retry the payout with the same key, please. ', { delay: 80 });
      return task;
    });
    return [typing, countFigure('rows, headers and fields that a piece in each tile renders', byPiece, TILES)];
  } finally {
    clearInterval(timer);
  }
}

export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const names = Array.from({ length: SESSIONS }, (_, n) => `Session ${n}`);
    const { teammate, orgId } = await addBusyWorkspace(app, names, PEOPLE);
    await showSessions(page);
    const figures = await screenFigures(page, teammate, 'the list');
    figures.push(await searchFigure(page));
    await page.getByRole('button', { name: 'Grid' }).click();
    figures.push(...(await screenFigures(page, teammate, 'the grid')));
    await page.getByRole('button', { name: 'Pulse' }).click();
    // The grid has `[data-session]` elements too, so only this link tells that Pulse itself is on
    // view.
    await page.getByRole('link', { name: 'Open wall' }).waitFor();
    figures.push(...(await screenFigures(page, teammate, 'Pulse')));
    return [...figures, ...(await wallFigures(app, page, teammate, orgId).finally(teammate.close))];
  } finally {
    await app.close();
  }
}
