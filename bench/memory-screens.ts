/*
 * Fills a workspace with 5,000 memories and measures the longest task of the page while somebody
 * opens, scrolls, filters and searches them and looks at their graph. The memories go directly
 * into the app's store, before the page that shows them is opened. Each step is a piece of script
 * text, put together from small helpers that click and wait, and runs in the same page as the
 * steps before it.
 */
import type { Page } from 'playwright-core';
import { callAsPerson } from '../e2e/agent-app';
import { showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import { withStore } from '../e2e/teammate';
import { MEMORY_KINDS } from '../src/common/memory';
import type { Database } from '../src/server/core/database';
import { insertMemory } from '../src/server/memory/memory';
import { repoKeyFor } from '../src/server/memory/repos';
import { longestTask, painted, until } from './support/long-tasks';

const MEMORIES = 5000;
const TASK_MS = 50;
const SUBJECTS = ['payout', 'refund', 'invoice', 'ledger', 'webhook'];

/** Of nine repositories and the workspace, each with a preview of three lines. */
function storeMemories(db: Database, orgId: string): void {
  // Every tenth memory belongs to the workspace, so 500 are shared and each of the nine
  // repositories gets 500. The five pinned ones, 0 to 4,000 by thousands, are all shared. Subjects
  // go round in fives, so a search for "refund" has 1,000 titles to find.
  for (let n = 0; n < MEMORIES; n++) {
    const repoKey = n % 10 ? repoKeyFor(db, orgId, `https://github.com/acme/service-${n % 10}`) : null;
    insertMemory(db, {
      orgId,
      tag: repoKey ? `repo:${repoKey}` : 'shared',
      repoKey,
      status: 'active',
      source: 'human',
      author: { name: 'Owner' },
      kind: MEMORY_KINDS[n % MEMORY_KINDS.length]!,
      title: `The ${SUBJECTS[n % SUBJECTS.length]} job number ${n}`,
      content: `It listens on port ${10_000 + n}. ${'A call that fails is tried again after a growing pause. '.repeat(6)}`,
      pinned: n % 1000 === 0,
    });
  }
}

/**
 * The text must match the element's whole content. If nothing matches, find gives undefined and
 * the click throws, so a renamed button ends the run instead of passing as a fast step. Both
 * values are pasted between single quotes and must not contain one.
 */
const click = (selector: string, text: string) =>
  `[...document.querySelectorAll('${selector}')].find((each) => each.textContent === '${text}').click();`;
/**
 * The check for length is needed because every is true for an empty list, and the wait would end
 * before the first card is there.
 */
const allCardsSay = (text: string) =>
  until(`((cards) => cards.length && cards.every((card) => card.textContent.includes('${text}')))(
    [...document.querySelectorAll('article')])`);

/**
 * The steps run in the order written and each starts from what the last one left: the filter is
 * cleared before the search is typed, and the graph comes up before its nodes are hovered over.
 * Scrolling goes from the bottom to the top in 201 positions. The search is typed letter by letter
 * with execCommand, which raises input events as typing does, so every letter costs what it would
 * cost a user.
 */
const STEPS = {
  [`Opening ${MEMORIES} cards`]: click('[role=tab]', 'Workspace & repos') + allCardsSay('job'),
  'Scrolling through them': `const page = document.querySelector('[role=tabpanel]').closest('.overflow-y-auto');
    const height = page.scrollHeight;
    for (let step = 200; step >= 0; step--) { page.scrollTop = (height * step) / 200; ${painted} }`,
  'Filtering by kind, and back to all':
    click('button', 'Handoff') +
    allCardsSay('Handoff') +
    click('button', 'Clear') +
    until(`[...document.querySelectorAll('article')].some((card) => card.textContent.includes('Decision'))`),
  'Typing a search': `document.querySelector('[aria-label="Search memories"]').focus();
    for (const letter of 'refund') { document.execCommand('insertText', false, letter); ${painted} }
    ${allCardsSay('refund')}`,
  'The graph appears':
    click('[role=tab]', 'Graph') + until(`document.body.textContent.includes('of ${MEMORIES} memories')`),
  'Hovering over its nodes': `for (const node of [...document.querySelectorAll('[data-node]')].slice(0, 40)) {
    node.dispatchEvent(new PointerEvent('pointerover', { bubbles: true })); ${painted} }`,
};

/**
 * Playwright records every response, and the page's own thread then decodes each body whole for it. The app's windows
 * don't, and there is no public way to turn it off.
 */
async function stopRecordingResponses(page: Page): Promise<void> {
  // biome-ignore lint/suspicious/noExplicitAny: internals have no types
  await (page as any)._connection.toImpl(page).delegate._mainFrameSession._client.send('Network.disable');
}

async function measure(page: Page) {
  // Comes before the first step, since otherwise the decoding done for Playwright would count as
  // the page's own tasks.
  await stopRecordingResponses(page);
  const figures = [];
  for (const [name, script] of Object.entries(STEPS)) {
    const longest = await longestTask(page, script);
    const value = longest ? `${longest.toFixed(1)} ms` : 'none over the limit';
    figures.push({ name: `${name}: longest task`, value, limit: `${TASK_MS} ms`, ok: longest <= TASK_MS });
  }
  return figures;
}

export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const orgId: string = (await callAsPerson(app, 'POST', '/orgs', { name: 'Acme' })).org.id;
    // Calls insertMemory on the database, which spares 5,000 requests to the server.
    withStore(app, ({ db }) => storeMemories(db, orgId));
    const page = await app.page();
    await showPage(page, `/knowledge?org=${orgId}`);
    // Waits for the screen itself, so that its loading doesn't fall into the first step.
    await page.getByText('Where memory lives').waitFor();
    // The await is needed here: with a bare return, the finally block would close the app while
    // the steps are still running.
    return await measure(page);
  } finally {
    await app.close();
  }
}
