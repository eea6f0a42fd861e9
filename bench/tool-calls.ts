/*
 * Measures how a transcript page copes with large tool calls: the longest task when a group, an
 * output or a diff is opened, what a new call changes in an open group, and whether the chart
 * script loads late without moving the page. `run` builds the page once, and `withPage` gives each
 * measurement a fresh tab, filled with its messages and closed afterwards. The messages also stay
 * in `window.calls`, from which `changesBesideNewCall` makes the longer list. A longest task of 0
 * means that none was long enough to be reported.
 */
import type { Page } from 'playwright-core';
import type { ChatMessage } from '../src/common/chat';
import { buildPage } from '../test/built-page';
import { show, TRANSCRIPT_PAGE } from '../test/transcript-page';
import { longestTask } from './support/long-tasks';

const CALLS = 1000;
const OUTPUT_CHARS = 100_000;
const DIFF_LINES = 5000;
const TASK_MS = 50;
/** Long enough for the last piece to be coloured. */
const SETTLE_MS = 2500;
/** Other programs can only add to what we cost, so the best round counts. */
const ROUNDS = 3;

/**
 * `fields` is spread last and so replaces any default. The time grows with `n`, which keeps the
 * calls in order.
 */
const call = (n: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `c${n}`,
  roomId: 'r',
  agentId: 'a',
  ts: 1e12 + n,
  role: 'tool',
  status: 'done',
  toolName: ['Bash', 'Read', 'mcp__linear__list_issues', 'Task'][n % 4],
  content: JSON.stringify({ input: `step ${n}`, output: 'ok\n'.repeat(200) }),
  ...fields,
});

/**
 * Repeats the piece up to `OUTPUT_CHARS`, and `repeat` drops a fraction. The test line of 40
 * characters comes 2500 times, the JSON piece of 16 comes 6250 times without a line break.
 */
const printed = (piece: string) => ({ content: `$ npm test\n\n${piece.repeat(OUTPUT_CHARS / piece.length)}` });
/**
 * Lines take turns as removed, added and unchanged. Of 5000 they are 1667, 1667 and 1666, so the
 * old and the new side have 3333 lines each, as the `@@` header says. Another `DIFF_LINES` needs
 * other numbers there.
 */
const changedLine = (_: unknown, n: number) => `${'-+ '[n % 3]}export const step${n} = await retry(() => send(${n}));`;
const DIFF = `diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n@@ -1,3333 +1,3333 @@\n${Array.from({ length: DIFF_LINES }, changedLine).join('\n')}`;

/** Presses the last toggle that is closed, and gives the longest task from then on; 0 when none reached 50 ms. */
const unfold = (page: Page) =>
  longestTask(
    page,
    `setTimeout(() => [...document.querySelectorAll('[aria-expanded=false]')].at(-1).click());
    await new Promise((done) => setTimeout(done, ${SETTLE_MS}));`,
  );

/** What changes in the page, beside the new row and the header, when a call joins the open group. */
const changesBesideNewCall = (page: Page) =>
  page.evaluate(`(async () => {
    const header = document.querySelector('[aria-expanded=true]');
    const changes = [];
    new MutationObserver((records) => changes.push(...records)).observe(header.closest('[data-row]'), {
      subtree: true, childList: true, characterData: true, attributes: true,
    });
    window.transcript.show({ messages: [...window.calls, ${JSON.stringify(call(CALLS, { toolName: 'Newest' }))}] });
    await new Promise((done) => setTimeout(done, 300));
    const addsOnlyIt = ({ addedNodes, removedNodes }) =>
      removedNodes.length === 0 && addedNodes.length === 1 && addedNodes[0].textContent.startsWith('Newest');
    const row = changes.find(addsOnlyIt)?.addedNodes[0];
    const isElsewhere = (change) => !addsOnlyIt(change) && !header.contains(change.target) && !row.contains(change.target);
    return row ? changes.filter(isElsewhere).length : -1;
  })()`) as Promise<number>;

/**
 * Counts by the name of the resource, so it depends on the chart's script keeping `chart-plot` in
 * its file name.
 */
const chartScripts = (page: Page) =>
  page.evaluate(`performance.getEntriesByType('resource').filter(({ name }) => name.includes('chart-plot')).length`);

export async function run() {
  const built = await buildPage(TRANSCRIPT_PAGE);
  const withPage = async <T>(messages: ChatMessage[], measure: (page: Page) => Promise<T>) => {
    const page = await built.open({ viewport: { width: 1100, height: 880 } });
    // `void` keeps the result of `show` from being sent back.
    await page.evaluate(`void window.transcript.show({ messages: (window.calls = ${JSON.stringify(messages)}) })`);
    await page.waitForTimeout(200);
    return measure(page).finally(() => page.close());
  };
  const opening = async (what: string, messages: ChatMessage[], isCall = true) => {
    let best = Number.POSITIVE_INFINITY;
    // Each round takes a new page, since a toggle that was opened once would no longer be closed,
    // and its content would be there already.
    for (let round = 0; round < ROUNDS && best > 0; round++) {
      const longest = await withPage(messages, async (page) => {
        // A single call sits behind the "Used" button. Opening that first makes the call's own
        // toggle the last closed one, which `unfold` presses; for a group, the toggle of the group
        // itself is meant.
        if (isCall) await page.getByRole('button', { name: 'Used' }).click();
        return unfold(page);
      });
      best = Math.min(best, longest);
    }
    const value = best ? `${best.toFixed(0)} ms` : `under ${TASK_MS} ms`;
    return { name: `longest task when opening ${what}`, value, limit: `${TASK_MS} ms`, ok: best <= TASK_MS };
  };
  try {
    const group = Array.from({ length: CALLS }, (_, n) => call(n));
    const others = await withPage(group, async (page) => {
      await unfold(page);
      // The index counts from 0, so this is toggle 1001: the group's own and one for each of the
      // 1000 calls. It need not be in view, only in the page. Observing earlier would count calls
      // that are still being added.
      await page.locator('[aria-expanded]').nth(CALLS).waitFor({ state: 'attached' });
      return changesBesideNewCall(page);
    });
    // The order matters here. `early` is read before any chart is shown, and the route is set
    // before `show` so that the script can be held back. The height is taken while the chart still
    // waits, then `release` lets the script through, and the drawn bar tells when to measure
    // again.
    const { early, moved } = await withPage(group, async (page) => {
      const early = await chartScripts(page);
      const props = { kind: 'bar', labels: ['a'], series: [{ name: 's', values: [1] }] };
      const ui = { spec: { root: 'a', elements: { a: { type: 'Chart', props } } } };
      let release = () => {};
      const measured = new Promise<void>((resolve) => (release = resolve));
      await page.route('**/chart-plot*', (route) => measured.then(() => route.continue()));
      await show(page, { messages: [call(0, { role: 'assistant', content: '', ui })] });
      const height = async () => (await page.getByRole('figure').boundingBox())!.height;
      const before = await height();
      release();
      await page.locator('.recharts-bar-rectangle').waitFor();
      return { early, moved: (await height()) - before };
    });
    return [
      await opening(`a group of ${CALLS} calls`, group, false),
      {
        name: 'what a new call in it changes beside its row and the header',
        value: String(others),
        limit: '0',
        ok: others === 0,
      },
      await opening(`an output of ${OUTPUT_CHARS} characters`, [
        call(0, printed('PASS src/a.test.ts "sends once" (12 ms)\n')),
      ]),
      await opening('that output in one line', [call(0, printed('{"a":1,"b":"c"},'))]),
      await opening(`a diff of ${DIFF_LINES} lines`, [call(0, { toolName: 'Edit', diffPatch: DIFF })]),
      { name: 'chart scripts loaded before the first chart', value: String(early), limit: '0', ok: early === 0 },
      { name: 'how far its arrival moves the page', value: `${moved} px`, limit: '0 px', ok: moved === 0 },
    ];
  } finally {
    await built.close();
  }
}
