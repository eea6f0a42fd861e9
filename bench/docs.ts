import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { type DesktopApp, signIn, startDesktopApp } from '../e2e/desktop-app';
import { openDatabase } from '../src/server/core/database';
import { longestTask } from './support/long-tasks';

const DOCS = 5000;
const SEARCH_MS = 50;
const TASK_MS = 50;
const PASTED_ROWS = 3000;
const PASTE_MS = 1000;
const LAST_WORDS = 'The very end.';

const WORDS = readFileSync('README.md', 'utf8').match(/[A-Za-z]{2,}/g)!;
let seed = 1;
const words = (count: number) =>
  Array.from({ length: count }, () => {
    seed = (seed * 48271) % 2147483647;
    return WORDS[seed % WORDS.length];
  }).join(' ');

const section = () => `## ${words(4)}

${words(40)} **${words(2)}** ${words(20)} \`${words(1)}\` [${words(2)}](https://example.com) ${words(30)}.

- ${words(12)}
- [ ] ${words(8)}

| ${words(1)} | ${words(1)} |
| --- | --- |
${`| ${words(3)} | ${words(5)} |\n`.repeat(3)}
\`\`\`ts
${words(20)}
\`\`\`

`;

function text(bytes: number): string {
  let content = '';
  while (content.length < bytes) content += section();
  return content;
}

async function median(work: () => unknown): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 15; round += 1) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[7]!;
}

const ms = (time: number) => `${time.toFixed(1)} ms`;

async function measureServer(app: DesktopApp, token: string) {
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' };
  const request = async (query: string, doc?: object) => {
    const init = doc && { method: 'POST', body: JSON.stringify(doc) };
    const response = await fetch(`${app.serverUrl}/api/docs${query}`, { headers, ...init });
    if (!response.ok) throw new Error(await response.text());
    return response.arrayBuffer();
  };
  for (let n = 1; n < DOCS; n += 1) {
    await request('', { title: words(5), summary: words(15), content: `${text(10_000)}marker${n % 100}x` });
  }
  await request('', { title: 'The long one', content: `${text(200_000)}**${LAST_WORDS}**` });

  const db = openDatabase(join(app.home, 'server', 'server.db'));
  const rows = await median(() => db.prepare('SELECT * FROM docs ORDER BY updated_at DESC').all());
  db.close();
  const list = await median(() => request(''));
  const results = [
    {
      name: `The list of ${DOCS} docs of 10 KB`,
      value: `${ms(list)} (reading its rows: ${ms(rows)})`,
      limit: '3 times that',
      ok: list <= 3 * rows,
    },
  ];
  for (const [what, query] of Object.entries({
    '50 of them': 'marker42x',
    'nearly all': 'workspace',
    '2 letters': 'zz',
  })) {
    const time = await median(() => request(`?q=${query}`));
    results.push({ name: `A search for ${what}`, value: ms(time), limit: ms(SEARCH_MS), ok: time <= SEARCH_MS });
  }
  return results;
}

async function measureScreen(page: Page) {
  await page.getByRole('navigation').getByText('Artifacts').click();
  await page.getByText('The long one').waitFor();
  const frame = 'await new Promise(requestAnimationFrame);';
  const tasks = {
    'Scrolling through the list': await longestTask(
      page,
      `const list = document.querySelector('[aria-label=Docs]');
      const height = list.scrollHeight;
      for (let step = 200; step >= 0; step--) { list.scrollTop = (height * step) / 200; ${frame} }`,
    ),
    'Opening a doc of 200 KB, formatted to its end': await longestTask(
      page,
      `document.querySelector('[aria-label=Docs] button').click();
      const end = () => document.querySelector('article div:last-child > p:last-child > strong:only-child');
      for (let frames = 0; end()?.textContent !== '${LAST_WORDS}'; frames++) {
        if (frames > 3000) throw new Error('The doc was never formatted to its end.');
        ${frame}
      }`,
    ),
  };
  return Object.entries(tasks).map(([name, longest]) => ({
    name: `${name}: longest task`,
    value: longest ? ms(longest) : 'none over the limit',
    limit: ms(TASK_MS),
    ok: longest <= TASK_MS,
  }));
}

async function measurePaste(page: Page) {
  await page.getByRole('button', { name: 'Edit doc' }).click();
  const longest = await longestTask(
    page,
    `const rows = Array.from({ length: ${PASTED_ROWS} }, (_, row) => ['Item ' + row, row, 'in stock'].join('\\t'));
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', rows.join('\\n'));
    const area = document.querySelector('textarea[aria-label=Content]');
    area.focus();
    area.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    if (!area.value.includes('| Item ${PASTED_ROWS - 1} |')) throw new Error('The table never came.');`,
  );
  const name = `Pasting a table of ${PASTED_ROWS} rows into that doc: longest task`;
  return { name, value: ms(longest), limit: ms(PASTE_MS), ok: longest <= PASTE_MS };
}

export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const token = await page.evaluate<string>('ploveDesktop.bootstrap().then(({ auth }) => auth.token)');
    return [...(await measureServer(app, token)), ...(await measureScreen(page)), await measurePaste(page)];
  } finally {
    await app.close();
  }
}
