import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { callAsPerson } from '../e2e/agent-app';
import { type DesktopApp, signIn, startDesktopApp } from '../e2e/desktop-app';
import { openDatabase } from '../src/server/core/database';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { longestTask, painted, taskFigures, until } from './support/long-tasks';

const ISSUES = 5000;
const FILES = 300;
const DIFF_LINES = 3000;
const POLL_MS = 4000;
const REPOSITORY = 'acme/payouts';
const STATUSES = ['done', 'done', 'done', 'draft', 'failed', 'in_review'];

function openPullRequest(github: StubGithub): void {
  github.createRepository(REPOSITORY, { 'README.md': 'Payouts\n' });
  const code = (lines: number) =>
    Array.from({ length: lines }, (_, n) => `export const fee${n} = (sum: number) => sum * ${n}; // in cents\n`).join(
      '',
    );
  const files = Array.from({ length: FILES }, (_, n) => [`src/fees-${1000 + n}.ts`, code(n === 1 ? DIFF_LINES : 10)]);
  github.commitFiles(REPOSITORY, 'fees', Object.fromEntries(files));
  const pull = { number: 1, author: 'owner', head: 'fees', base: 'main', title: 'Fees', body: '' };
  github.pulls.push({ ...pull, repository: REPOSITORY, state: 'open' });
}

/** Answers a function that changes one issue, as a running agent does between two polls. */
function storeIssues(app: DesktopApp) {
  const db = openDatabase(join(app.home, 'server', 'server.db'));
  const insert = db.prepare(
    `INSERT INTO issues (id, org_id, creator_id, title, status, priority, repo_url, starting_ref, pr_url, backend,
       model_id, run_after, created_at, updated_at, description)
     VALUES (:id, (SELECT id FROM orgs), (SELECT id FROM people), :title, :status, 'medium', :repo, 'main',
       :repo || '/pull/1', 'claude-code', 'auto', :at, :at, :at, '')`,
  );
  const repo = `https://github.com/${REPOSITORY}`;
  db.exec('BEGIN');
  for (let n = 0; n < ISSUES; n += 1) {
    const status = STATUSES[n % STATUSES.length]!;
    insert.run({ id: `issue-${n}`, title: `Retry the payout number ${n}`, status, repo, at: Date.now() - n * 60_000 });
  }
  db.exec('COMMIT');
  return {
    touch: () =>
      db.prepare(`UPDATE issues SET title = 'Changed meanwhile', updated_at = ? WHERE id = 'issue-5'`).run(Date.now()),
    close: () => db.close(),
  };
}

const wait = (ms: number) => `await new Promise((done) => setTimeout(done, ${ms}));`;

/** React gives an element new props whenever its component renders, also where the page stays the same. */
const redrawnRows = (page: Page) =>
  page.evaluate<number>(`(async () => {
    const rows = [...document.querySelectorAll('[aria-label=Issues] a[href^="/issues/"]')];
    const key = Object.keys(rows[0]).find((name) => name.startsWith('__reactProps'));
    const before = rows.map((row) => row[key]);
    ${wait(POLL_MS + 500)}
    return rows.filter((row, n) => !row.isConnected || row[key] !== before[n]).length;
  })()`);

async function measure(page: Page, touch: () => unknown) {
  await page.getByRole('navigation').getByText('Issues').click();
  await page.getByText(`${ISSUES} issues`).waitFor();
  const scrolling = await longestTask(
    page,
    `const list = document.querySelector('main [aria-label=Issues]').closest('.overflow-y-auto');
    const height = list.scrollHeight;
    for (let step = 200; step >= 0; step--) { list.scrollTop = (height * step) / 200; ${painted} }`,
  );
  const redrawn = await redrawnRows(page);
  touch();
  const polling = await longestTask(page, until("document.body.textContent.includes('Changed meanwhile')"));

  await page.getByText('Changed meanwhile').click();
  await page.getByRole('link', { name: 'Review PR' }).click();
  await page.locator('.diff-line').first().waitFor();
  const show = (n: number) =>
    `document.querySelectorAll('[aria-label="Changed files"] button')[${n}].click(); ${painted}
    ${until(`document.querySelector('.diff-line')`)} ${wait(1000)}`;
  const tasks = {
    [`Scrolling through ${ISSUES} issues`]: scrolling,
    'A poll that brings a change': polling,
    [`Switching to a diff of ${DIFF_LINES} lines, and away`]: await longestTask(page, show(1) + show(2)),
  };
  return [
    ...taskFigures(tasks),
    { name: 'Rows that an unchanged poll redraws', value: String(redrawn), limit: '0', ok: redrawn === 0 },
  ];
}

export async function run() {
  const github = await startStubGithub();
  openPullRequest(github);
  const app = await startDesktopApp({ env: { NUVRA_GITHUB_API: github.url } });
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    await callAsPerson(app, 'POST', '/workspace/github', { token: github.issueToken('owner') });
    const issues = storeIssues(app);
    return await measure(await app.page(), issues.touch).finally(issues.close);
  } finally {
    await app.close();
    github.stop();
  }
}
