/** A team's first day, from the empty app to the question what shipped: by clicks alone, each scene upon the last. */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { launchBrowser } from '../test/browser';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { type StubMail, startStubMail } from '../test/stub-mail';
import { type StubMcp, startStubMcp } from '../test/stub-mcp';
import { writeToolWrappers } from '../test/tool-wrappers';
import { send, startAppWithTools } from './agent-app';
import { createAccount, type DesktopApp, enterAccount, signIn } from './desktop-app';
import {
  addConnector,
  createIssueAndRun,
  describeIssue,
  mergePullRequest,
  saveGithubToken,
  writeMemory,
} from './steps';

const FOUNDER = { email: 'founder@example.com', name: 'Founder' };
const COLLEAGUE = { email: 'colleague@example.com', name: 'Colleague' };
const REPOSITORY = 'acme/payouts';
const LEDGER_KEY = 'key-of-the-ledger-0123456789';
const FAILURES = '41 payouts failed last night.';
const RULE = 'Failed payouts are tried 3 times at most.';
const ISSUE = 'Retry failed payouts';
/**
 * Must equal, character for character, what the played model builds from its prompt in the
 * automation scene.
 */
const REPORT = `Shipped: ${ISSUE}, in pull request 1.`;

/**
 * Null when the agent tools can't be had. Then nothing below is started, and `beforeEach` skips
 * each scene.
 */
let bin: string | null;
let model: StubModel;
let github: StubGithub;
let mail: StubMail;
let ledger: StubMcp;
let app: DesktopApp;
let page: Page;
/**
 * Set by the first scene that fails. The later ones build on its accounts, team and data, so they
 * are skipped instead of failing for a reason that isn't theirs.
 */
let hasFailed = false;

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  [model, github, mail, ledger] = await Promise.all([
    startStubModel(),
    startStubGithub(),
    startStubMail(),
    startStubMcp([{ name: 'list_failures', annotations: { readOnlyHint: true }, call: () => FAILURES }]),
  ]);
  // The key that the second scene types into the connector form has to arrive in this form, as a
  // bearer token.
  ledger.accepts = `Bearer ${LEDGER_KEY}`;
  github.createRepository(REPOSITORY, { 'README.md': 'Pays sellers every night.\n' });
  // The stubs run before the app does, because their addresses go into its environment and the
  // GitHub stub into the tool wrappers in its home.
  app = await startAppWithTools(bin, model.url, (home) => writeToolWrappers(join(home, 'bin'), { github }), {
    NUVRA_GITHUB_API: github.url,
    NUVRA_SMTP_URL: mail.smtpUrl,
    NUVRA_MAIL_FROM: mail.from,
  });
  page = await app.page();
}, 600_000);
// Runs even if `beforeAll` gave up early or failed halfway, so the app and each stub may be
// undefined here. The app closes before the servers it talks to.
afterAll(async () => {
  await app?.close();
  for (const stub of [github, mail, ledger, model]) stub?.stop();
});
beforeEach(({ skip, onTestFailed }) => {
  if (!bin) skip('no registry to install the agent tools from');
  if (hasFailed) skip('an earlier scene has failed');
  onTestFailed(() => {
    hasFailed = true;
  });
});

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const link = (name: string) => page.getByRole('link', { name, exact: true });
const main = () => page.locator('main');
const post = (text: string) => page.locator('[data-post-key]', { hasText: text });
const goTo = (screen: string) => button(screen, page.getByRole('navigation', { name: 'Pages' })).click();

/** The button at the top of the sidebar bears the name of the workspace on view. */
async function chooseInWorkspaceMenu(workspace: string, item: string): Promise<void> {
  // `workspace` must be the name on view, since the button is found by it: the email address
  // before there is a team, "Acme" afterwards. The wait for the menu to go keeps the next click
  // from landing on it.
  await button(workspace).click();
  await page.getByRole('menu').getByText(item, { exact: true }).click();
  await page.locator('[role=menu]').waitFor({ state: 'detached' });
}

describe('one story', () => {
  it('a new person makes a team, and sees the one they invite arrive', async () => {
    await signIn(app, FOUNDER, createAccount);
    await chooseInWorkspaceMenu(FOUNDER.email, 'New team');
    await page.getByLabel('Team name').fill('Acme');
    await button('Create team').click();
    await page.getByText('Created team “Acme”').waitFor();
    await page.locator('[role=dialog]').waitFor({ state: 'detached' });

    await chooseInWorkspaceMenu('Acme', 'Invite Members');
    await page.getByLabel('Email addresses to invite').fill(COLLEAGUE.email);
    await button('Send invite').click();
    await page.getByText(`Invite sent to ${COLLEAGUE.email}.`).waitFor();

    // The invited person uses a browser of their own, so that their session doesn't replace the
    // founder's in the app's window, which stays open on the list of members.
    const browser = await launchBrowser();
    onTestFinished(() => browser.close());
    const tab = await browser.newPage();
    await tab.goto(await mail.linkTo(COLLEAGUE.email));
    await createAccount(tab, COLLEAGUE);
    await tab.getByText('Welcome to Acme').waitFor();

    // The founder's page isn't reloaded: the new member, the count of 2 and the used-up invitation
    // have to reach it by themselves.
    await page.getByRole('list', { name: 'Members' }).getByText(COLLEAGUE.email).waitFor();
    await page.getByText('Owner · 2 members').waitFor();
    await page.getByText('No active invite links.').waitFor();
  });

  it('they connect GitHub and a tool, and write a memory', async () => {
    await button('GitHub', page.getByRole('navigation', { name: 'Settings' })).click();
    await saveGithubToken(page, github.issueToken('acme-bot'));
    await page.getByText('@acme-bot').waitFor();

    await goTo('Integrations');
    await addConnector(page, { name: 'Ledger', url: ledger.url, key: LEDGER_KEY });
    await button('Mark reviewed').click();
    await page.getByText('Ledger: 1 tool through the team connection').waitFor();

    await goTo('Knowledge');
    await page.getByRole('tab', { name: 'Workspace & repos' }).click();
    await writeMemory(page, 'Payout retries', RULE);
  });

  it('an agent gets work in a space, and does it with the repository, the tool and the memory', async () => {
    await goTo('Teams');
    await button('New session').click();
    await page.getByLabel('Session name').fill('Payouts');
    await button('Create session', page.getByRole('dialog')).click();

    const form = page.locator('form', { hasText: 'Harness' });
    await form.getByLabel('Name', { exact: true }).fill('Bolt');
    await form.getByLabel('Harness').selectOption({ label: 'Claude Code' });
    // The form has to settle on a choice by itself before it is filled in further. `attached` asks
    // only that the checked radio exists, not that it can be seen.
    await form.getByRole('radio', { checked: true }).waitFor({ state: 'attached' });
    await button('Choose a repository…', form).click();
    await page.getByRole('option', { name: REPOSITORY }).click();
    await button('Add agent', form).click();
    await form.waitFor({ state: 'detached' });
    // The session turns to its new agent.
    await button('Open panel').waitFor();

    // The script is laid down before the message that sets the agent off. Its last step is a
    // function, which joins the first lines of both results: "Pays sellers every night." from the
    // README and "41 payouts failed last night." from the ledger. The post awaited below can thus
    // only appear if both calls worked.
    model.play([
      { shell: 'cat README.md' },
      { mcp: 'plove_hub', tool: 'call_tool', args: { name: 'custom__list_failures' } },
      ({ results }) => results.map(({ text }) => text.split('\n')[0]).join(' '),
    ]);
    await button('general', page.getByRole('complementary', { name: 'Room panel' })).click();
    await page.getByText('Welcome to #general').waitFor();
    await send(page, '@Bolt how many payouts failed?');
    await post(`Pays sellers every night. ${FAILURES}`).waitFor();
    // The memory reaches the agent with its first request, without the message mentioning it.
    expect(model.requests[0]!.prompt).toContain(RULE);
    expect(ledger.calls).toMatchObject([{ name: 'list_failures', authorization: `Bearer ${LEDGER_KEY}` }]);
    // The key belongs in the header of the call to the ledger, as checked above, and in nothing
    // that is sent to the model.
    expect(JSON.stringify(model.requests)).not.toContain(LEDGER_KEY);
  });

  it('an issue comes back as a pull request that follows the memory, and is merged', async () => {
    // The number stands in the memory alone.
    model.play(({ prompt }) => [
      { write: 'retry.ts', content: `export const tries = ${/tried (\d) times/.exec(prompt)?.[1]};\n` },
      { mcp: 'plove_room', tool: 'plove_save_writeup', args: { markdown: 'A payout that fails is tried again.' } },
    ]);
    await goTo('Issues');
    await describeIssue(page, ISSUE, 'They fail for good.');
    // Nothing was set up for issues: the form finds the repository, this computer and its tool.
    await button(REPOSITORY).waitFor();
    await page.getByRole('button', { name: /^Claude Code · on / }).waitFor();
    await createIssueAndRun(page, ISSUE);

    await link('Review PR').click();
    // From "tried 3 times at most" in the prompt the played model takes the 3. Without the memory
    // the match is null, the file would say `undefined`, and this wait would time out.
    await page.getByText('export const tries = 3;').waitFor();
    await mergePullRequest(page);
    expect(github.pulls).toMatchObject([{ title: ISSUE, author: 'acme-bot', state: 'closed' }]);
    // Read from `main` itself, so it's the merged content that counts and not only the closed
    // state of the pull request.
    expect(github.git(REPOSITORY, 'show', 'main:retry.ts')).toBe('export const tries = 3;\n');

    await goTo('Knowledge');
    await page.getByRole('tab', { name: 'Learned' }).click();
    await main()
      .getByRole('button', { name: /Repository.*Founder merged pull request #1/ })
      .waitFor();
  });

  it('an automation reports on the merge, which nobody has told it of', async () => {
    // The answer hangs on what the app puts into the prompt. "] Retry failed payouts", followed on
    // the next line by "Founder merged pull request #1", gives "Shipped: Retry failed payouts, in
    // pull request 1." Without such lines the model says that nothing has shipped.
    model.play(({ prompt }) => {
      const merge = /\] (.+)\nFounder merged pull request #(\d+)/.exec(prompt);
      return merge ? `Shipped: ${merge[1]}, in pull request ${merge[2]}.` : 'Nothing has shipped.';
    });
    await goTo('Automations');
    await link('New automation').click();
    const instructions = page.getByRole('textbox', { name: 'What should it do?' });
    // `and` matches only while the same element also has the focus, so typing waits until the form
    // has put it there.
    await instructions.and(page.locator(':focus')).waitFor();
    await instructions.fill('Report which pull requests were merged.');
    await page.getByLabel('Name', { exact: true }).fill('Release report');
    await page.getByText('Manually', { exact: true }).click();
    await page.getByText('An agent in a room', { exact: true }).click();
    // An option in a closed list doesn't count as visible, hence `attached`. Bolt must be the
    // chosen agent without a click.
    await main().locator('option:checked', { hasText: 'Bolt' }).waitFor({ state: 'attached' });
    await button('Create automation').click();
    await page.getByRole('heading', { name: 'Release report' }).waitFor();

    await button('Run now').click();
    // Matches either answer of the model, since "Nothing has shipped." has the word too. The check
    // of the text below tells them apart, and shows the wrong answer if it fails.
    const run = main().getByRole('button', { name: /shipped.*manual/i });
    await run.waitFor();
    expect(await run.textContent()).toContain(REPORT);
    // The button to cancel goes when the run is over, so the next scene doesn't log out in the
    // middle of it.
    await button('Cancel').waitFor({ state: 'detached' });
  });

  it('the second person signs in, finds the team’s work, and asks Ardix what shipped', async () => {
    await chooseInWorkspaceMenu('Acme', 'Logout');
    // The account was created in the first scene, through the invitation, so this time it is only
    // entered.
    await signIn(app, COLLEAGUE, enterAccount);
    await page.getByRole('button', { name: /^Account menu: Colleague/ }).waitFor();
    // The window has stayed in the team.
    await button('Acme').waitFor();
    await goTo('Automations');
    await main()
      .getByRole('link', { name: /Release report/ })
      .click();
    await page.getByRole('heading', { name: 'Latest result' }).waitFor();
    await main().getByText(REPORT).waitFor();
    await link('Bolt in Payouts').click();
    await button('general', page.getByRole('complementary', { name: 'Room panel' })).click();
    await post(FAILURES).waitFor();

    await goTo('Ardix');
    // Not "this week", which could end between the merge and the question.
    await page.getByRole('textbox', { name: 'Ask Ardix' }).fill('What shipped in the last 7 days?');
    await button('Send prompt').click();
    const answer = page.getByRole('article', { name: 'Answer', exact: true });
    // The text stops short of the closing bracket on purpose: what follows the founder's name in
    // the item is left open.
    await answer
      .getByRole('listitem')
      .filter({ hasText: `${ISSUE} (Issue done · Founder` })
      .waitFor();
    await answer.getByRole('link', { name: ISSUE }).click();
    await page.getByRole('heading', { name: ISSUE, level: 1 }).waitFor();
    await page.getByRole('region', { name: 'Writeup' }).getByText('A payout that fails is tried again.').waitFor();
  });
});
