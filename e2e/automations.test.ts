/*
 * Takes an automation from its form to the end of its work, with a stub model behind the agent and
 * a stub MCP server as Linear, then has a notification rule post in a room. In the first test the
 * agent's writes are held back as drafts and an approval; the person handles them after a server
 * restart, and the stub's list of calls tells what really went out. Both tests use the app from
 * beforeAll and are skipped without the agent tools.
 */
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { type StubMcp, startStubMcp } from '../test/stub-mcp';
import { callAsPerson, onlineMachineId, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, signIn } from './desktop-app';

const AGENT_RUN = { timeout: 120_000 };
/**
 * Brackets, underscores and asterisks mean something in Markdown. This name and the file's have to
 * come through the editor's rewriting intact, which the Remove buttons show.
 */
const SKILL = '[team] __repro__ *rules*';
const FILE = 'known_issues_[v2].txt';
const RESULT = 'I asked two reporters for a repro and deleted one duplicate.';

let model: StubModel;
let linear: StubMcp;
let app: DesktopApp | undefined;
let page: Page;
let skillId: string;

beforeAll(async () => {
  const bin = await agentToolsBin();
  if (!bin) return;
  // The deletion has a reply of its own, which the test later looks for in the prompt that the
  // agent gets after the approval.
  const tools = [{ name: 'list_issues' }, { name: 'create_comment' }, { name: 'delete_issue', call: () => 'Deleted.' }];
  [model, linear] = await Promise.all([startStubModel(), startStubMcp(tools)]);
  app = await startAppWithTools(bin, model.url, () => {});
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  const orgId = (await callAsPerson(app, 'GET', '/orgs')).orgs[0].id;
  const connection = { provider: 'linear', scope: 'personal', token: 'token-secret-0123456789', mcpUrl: linear.url };
  await callAsPerson(app, 'POST', `/integrations/${orgId}/connections`, connection);
  const files = [{ path: 'SKILL.md', content: 'Always ask for the version.' }];
  skillId = (await callAsPerson(app, 'POST', '/skills', { name: SKILL, visibility: 'private', files })).skill.id;
  await onlineMachineId(app);
  page = await app.page();
}, 600_000);
afterAll(async () => {
  await app?.close();
  model?.stop();
  linear?.stop();
});

const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const openTab = (name: string) => page.getByRole('tab', { name }).click();
/**
 * Wraps a Linear call the way the agent makes it: hub('list_issues', {}) calls call_tool with the
 * name 'linear__list_issues'.
 */
const hub = (name: string, args: object) => ({
  mcp: 'plove_hub',
  tool: 'call_tool',
  args: { name: `linear__${name}`, arguments: args },
});
/**
 * Calls that reached the stub, without the reading one, which needs no consent. As long as drafts
 * and approvals are pending this must be empty.
 */
const writes = () => linear.calls.filter(({ name }) => name !== 'list_issues').map(({ name, args }) => [name, args]);

async function createAutomation() {
  await page.getByRole('navigation').getByText('Automations').click();
  await page.getByRole('link', { name: 'Create automation' }).click();
  const instructions = page.getByRole('textbox', { name: 'What should it do?' });
  // and() matches an element that fits both locators, so this waits until the box itself has the
  // focus.
  await instructions.and(page.locator(':focus')).waitFor();
  await instructions.fill('Go through the new Linear issues and answer the ones that lack a repro.');
  await button('Add skill').click();
  await button(SKILL).click();
  await button(`Remove ${SKILL}`).waitFor();
  const file = { name: FILE, mimeType: 'text/plain', buffer: Buffer.from('PAY-3 repeats PAY-1.') };
  await page.locator('main [type=file][multiple]').setInputFiles(file);
  // A key makes the editor write the whole text anew.
  await instructions.getByText(FILE).waitFor();
  // Moves the caret behind the skill and the file, so that the typed words are added to the text
  // and replace nothing.
  await instructions.press('Control+End');
  await page.keyboard.type(' Be kind.');
  await button(`Remove ${SKILL}`).waitFor();
  await button(`Remove ${FILE}`).waitFor();

  await page.getByLabel('Name', { exact: true }).fill('Morning triage');
  // Started by hand, so that the time of day at which this test runs is of no account.
  await page.getByText('Manually', { exact: true }).click();
  await page.getByRole('radiogroup', { name: 'Agent' }).getByText('Claude Code').click();
  await page
    .getByRole('radiogroup', { name: 'Run on' })
    .getByText(/running$/)
    .click();
  await button('Create automation').click();
  await page.getByRole('heading', { name: 'Morning triage' }).waitFor();
}

it('a run leaves drafts to edit and send, and a deletion to approve after a restart', { timeout: 400_000 }, async ({
  skip,
}) => {
  if (!app) return skip('no registry to install the agent tools from');
  await createAutomation();
  // Two calls read what the form attached, one reads from Linear, and three would write there. The
  // shell pattern leaves out the end of the file's name, whose brackets a shell would read as a
  // pattern of their own.
  model.play([
    { mcp: 'plove_room', tool: 'plove_read_skill', args: { skill: skillId } },
    { shell: 'cat .plove-uploads/*known_issues*' },
    hub('list_issues', {}),
    hub('create_comment', { issueId: 'PAY-1', body: 'Which steps lead to it?' }),
    hub('create_comment', { issueId: 'PAY-2', body: 'Which version is it?' }),
    hub('delete_issue', { issueId: 'PAY-3' }),
  ]);
  await button('Run now').click();
  await button('1 approval waiting').waitFor(AGENT_RUN);
  // Gathers what the tools gave back to the model, which shows that the contents of the skill and
  // the file, not just their names, got through.
  const read = model.requests.flatMap(({ results }) => results.map(({ text }) => text)).join('\n');
  expect(read).toContain('Always ask for the version.');
  expect(read).toContain('PAY-3 repeats PAY-1.');
  expect(model.requests[0]!.prompt).toContain('Be kind.');
  expect(writes()).toEqual([]);

  // The person comes back later, to a server that was restarted; a notice leads the way.
  await vi.waitUntil(
    async () => (await callAsPerson(app!, 'GET', '/machines')).machines[0].activeRuns === 0,
    AGENT_RUN,
  );
  // The run has ended by now, so the restart does not cut it short, and the drafts and the
  // approval have to outlast the server process.
  await app.restartServer();
  await onlineMachineId(app);
  await showPage(page, '/notifications');
  await page
    .locator('main')
    .getByText(/Morning triage/)
    .first()
    .click();
  await button('2 drafts to send').click();
  await page.getByRole('heading', { name: 'Drafts' }).waitFor();
  // Just the first draft is changed. The final check expects the new text for PAY-1 and the
  // agent's own for PAY-2.
  await page.locator('textarea', { hasText: 'Which steps lead to it?' }).fill('Could you list the steps?');
  await button('Send all (2)').click();
  // nth(1) is the second such note, so both drafts have been sent.
  await page.getByText('Sent by Owner').nth(1).waitFor();

  // Approving sets the agent to work again, so its script must be in place before the click.
  model.play([{ shell: 'mkdir -p artifacts && echo Answered > artifacts/report.txt' }, RESULT]);
  await openTab('Approvals');
  await page.getByText('PAY-3').waitFor();
  await button('Approve').click();
  await page.getByText('No approvals').waitFor();
  await openTab('Overview');
  await page.getByText(RESULT).waitFor(AGENT_RUN);
  expect(model.requests[0]!.prompt).toContain('Deleted.');
  // The length rules out a repeated or additional write, while arrayContaining leaves the order
  // open, since the two drafts are sent together.
  expect(writes()).toHaveLength(3);
  expect(writes()).toEqual(
    expect.arrayContaining([
      ['create_comment', { issueId: 'PAY-1', body: 'Could you list the steps?' }],
      ['create_comment', { issueId: 'PAY-2', body: 'Which version is it?' }],
      ['delete_issue', { issueId: 'PAY-3' }],
    ]),
  );

  await page.getByRole('button', { name: /View run$/ }).click();
  await page.getByText('report.txt').waitFor();
  await page.getByRole('button', { name: /^Show steps · \d+ tool calls$/ }).click();
  await button('Prompt sent to the agent').click();
  await page.getByText(/answer the ones that lack a repro/).waitFor();
});

it('a rule posts into a space without an agent, and its log says so', async ({ skip }) => {
  if (!app) return skip('no registry to install the agent tools from');
  const room = await callAsPerson(app, 'POST', '/rooms', { name: 'Payouts' });
  await showPage(page, '/integrations?tab=notifications');
  await button('New rule').click();
  await page.getByText('Manually', { exact: true }).click();
  await button('Post in Space as Ardix').click();
  await page.getByLabel('Room', { exact: true }).selectOption('Payouts');
  await page.getByLabel('Message').fill('The week begins.');
  await button('Create rule').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  // The form shows no id, so the automation behind the new rule is looked up through the API.
  const path = `/automations/${(await callAsPerson(app, 'GET', '/automations/event-notifications')).rules[0].automation.id}`;
  await callAsPerson(app, 'POST', `${path}/run`, {});
  // The list may still be empty, hence the optional access. Once sentAt is set, the log and the
  // room can be checked.
  await vi.waitUntil(async () => (await callAsPerson(app!, 'GET', `${path}/deliveries`)).deliveries[0]?.sentAt);
  await page.getByRole('button', { name: /Post in Payouts/ }).click();
  await page.getByRole('dialog').getByText('sent', { exact: true }).waitFor();
  await showPage(page, `/room/${room.id}`);
  await page.locator('main').getByText('The week begins.').first().waitFor();
});
