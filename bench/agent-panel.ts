/*
 * Measures the agent panel with a large project: the terminal's echo, what a room loads before the
 * panel is opened, and the longest task while lists, diffs and files are scrolled. The repository
 * is filled before the app starts, then one page goes through the terminal and the scenes. Scenes
 * are strings of JavaScript that run in the window behind shared helpers. Their order matters,
 * because a scene starts from the tab that an earlier one left open.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openRoom } from '../e2e/agent-app';
import { signIn, startDesktopApp } from '../e2e/desktop-app';
import { openPanelTab, panelOf, terminalOf, terminalShows, typeLine } from '../e2e/panel-steps';
import { makeRepo, writeFiles } from '../src/main/worker/testing/git-fixture';
import { longestTask } from './support/long-tasks';

const KEY_MS = 30;
const TASK_MS = 50;

/**
 * The word is in every line, so the 4,000 lines of 'old' and of 'new' have none in common and the
 * diff covers them all.
 */
const code = (lines: number, word: string) =>
  Array.from({ length: lines }, (_, n) => `export const ${word}${n} = compute("${word}", ${n});\n`).join('');
const files = (count: number, path: (n: number) => string, content: string) =>
  Object.fromEntries(Array.from({ length: count }, (_, n) => [path(n), content]));

function prepare(home: string): void {
  const tracked = (word: string) => ({ 'a.ts': code(4000, word), ...files(1999, (n) => `src/${n}.ts`, code(3, word)) });
  // Ignoring these names keeps the folder of 10,000 entries and the big files out of the 2,000
  // changes.
  const project = makeRepo(join(home, 'project'), { ...tracked('old'), '.gitignore': 'many\n*.big.ts\n' });
  writeFiles(project, {
    ...tracked('new'),
    ...files(10_000, (n) => `many/${n}.txt`, ''),
    'plain.big.ts': code(13_000, 'value').slice(0, 512 * 1024),
    'coloured.big.ts': code(13_000, 'value').slice(0, 299_000),
  });
}

/**
 * Runs in the page, so it can use nothing from this module. A probe is tried once a frame, at most
 * about 5,000 times. Scrolling climbs to the nearest box with overflow-y auto and reads
 * scrollHeight again at each of 100 steps, since the height may change as rows are drawn. With an
 * end selector it stays at the bottom until that element exists.
 */
const HELPERS = `
  const panel = () => document.querySelector('aside[aria-label="Agent panel"]');
  const until = async (probe) => {
    for (let frames = 0; !probe(); frames++) {
      if (frames > 5000) throw new Error('Waited in vain for ' + probe);
      await new Promise(requestAnimationFrame);
    }
    return probe();
  };
  const find = (selector) => until(() => panel().querySelector(selector));
  const tab = (name) => [...panel().querySelectorAll('[role=tab]')].find((each) => each.textContent === name).click();
  const press = async (name) =>
    (await until(() => [...panel().querySelectorAll('button')].find((each) => each.textContent === name))).click();
  const scroll = async (inside, end) => {
    let box = inside;
    while (getComputedStyle(box).overflowY !== 'auto') box = box.parentElement;
    for (let step = 1; step <= 100; step++) {
      box.scrollTop = (box.scrollHeight * step) / 100;
      await new Promise(requestAnimationFrame);
    }
    if (end) await until(() => ((box.scrollTop = box.scrollHeight), panel().querySelector(end)));
    box.scrollTop = 0;
  };
  const back = async () => (await find('[aria-label^="Back to"]')).click();`;

const readFile = (name: string, drawn: string) =>
  `(await find('[title="${name}"]')).click(); await scroll(await find('${drawn}')); await back();`;

const readDiff = (layout: string, drawn: string) =>
  `(await find('[title="a.ts"]')).click(); await press('${layout}');
  await scroll(await find('${drawn}'), '.diff > :last-child ${drawn}'); await back();`;

/**
 * The first scene opens Git and the fourth opens Files; the others name no tab and rely on that.
 * The readers end with back(), so the next scene finds the list again.
 */
const SCENES = {
  '2,000 changes': `tab('Git'); await scroll(await find('[title="a.ts"]'));`,
  'A diff at its limit': readDiff('Inline', '.diff-line'),
  'The same side by side': readDiff('Side by side', '.diff-pair'),
  'A source file of 512 KB': `tab('Files'); ${readFile('plain.big.ts', '.code-lines')}`,
  'The longest source file that is coloured': readFile('coloured.big.ts', '.hljs-keyword'),
  'A folder of 10,000 entries': `(await find('[title=many]')).click(); await scroll(await find('[title="many/0.txt"]'));`,
};

/** From the key's press until its letter stands in the terminal's rows. */
async function echoTimes(page: Page): Promise<number[]> {
  // Only a rise in the number of q's counts as an echo, so other redraws add nothing. The count is
  // renewed after each change, so a fall does not hide the next rise. timeStamp and
  // performance.now() share one clock.
  await page.evaluate(`{
    window.echoes = [];
    let pressed = 0;
    const rows = document.querySelector('.xterm-rows');
    const letters = () => rows.textContent.split('q').length;
    let before = letters();
    addEventListener('keydown', (event) => { pressed = event.timeStamp; }, true);
    new MutationObserver(() => {
      if (letters() > before) echoes.push(performance.now() - pressed);
      before = letters();
    }).observe(rows, { childList: true, subtree: true });
  }`);
  // The next key waits for the echo of the last, so presses and entries match one to one.
  for (let typed = 1; typed <= 41; typed += 1) {
    await page.keyboard.press('q');
    while ((await page.evaluate<number>('echoes.length')) < typed) await page.waitForTimeout(40);
    await page.waitForTimeout(30 + (typed % 17));
  }
  // Empties the shell's input line, or the 41 letters would stand before the next command.
  await page.keyboard.press('Control+u');
  return page.evaluate<number[]>('echoes');
}

async function measureTerminal(page: Page) {
  await openPanelTab(page, 'Terminal');
  await panelOf(page).getByText('Connected').waitFor();
  // The shell drops the empty quotes, so 'ready' stands in the output but not in the typed
  // command.
  await typeLine(page, 'echo re""ady');
  await terminalShows(page, 'ready');
  // Index 20 of 41 sorted times is the median, with 20 on either side.
  const echo = (await echoTimes(page)).sort((a, b) => a - b)[20]!;

  await typeLine(page, 'yes');
  await page.waitForTimeout(5000);
  await terminalOf(page).click();
  const start = performance.now();
  await page.keyboard.press('Control+c');
  await page.keyboard.insertText('echo ca""lm');
  await page.keyboard.press('Enter');
  await terminalShows(page, 'calm');
  return [
    {
      name: 'A key is back in the terminal, median',
      value: `${echo.toFixed(1)} ms`,
      limit: `${KEY_MS} ms`,
      ok: echo <= KEY_MS,
    },
    { name: 'The shell answers after Ctrl+C in 5 s of yes', value: `${(performance.now() - start).toFixed(0)} ms` },
  ];
}

export async function run() {
  const app = await startDesktopApp({ prepare });
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const loaded: string[] = [];
    page.on('request', (request) => loaded.push(request.url()));
    await openRoom(app, 'Large', [{ label: 'Bolt', backend: 'claude-code' }]);
    const views = () => loaded.filter((url) => /artifacts-panel|xterm/.test(url)).length;
    const whileClosed = views();
    await page.getByRole('button', { name: 'Open panel' }).click();
    const results: object[] = await measureTerminal(page);
    // If nothing matches even after the panel was used, the pattern is out of date and a count of
    // zero while closed would prove nothing.
    if (views() === 0) throw new Error('The panel’s files have other names now.');
    results.push({
      name: 'Files of the panel that a room loads while it is closed',
      value: whileClosed,
      limit: '0',
      ok: whileClosed === 0,
    });
    for (const [name, script] of Object.entries(SCENES)) {
      const longest = await longestTask(page, HELPERS + script);
      results.push({
        name: `${name}, opened and scrolled: longest task`,
        value: longest ? `${longest.toFixed(0)} ms` : 'none over the limit',
        limit: `${TASK_MS} ms`,
        ok: longest <= TASK_MS,
      });
    }
    return results;
  } finally {
    await app.close();
  }
}
