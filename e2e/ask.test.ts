/*
 * Puts questions to the team's knowledge in every way shown here: in a room, about a selection,
 * unasked, and on the /ask screen, with stub servers for the model and GitHub. beforeAll stores a
 * memory, opens two pull requests, merges one, and has a second person post in a room; the tests
 * look for those facts in the answers and open their sources. They share one app and page and run
 * in order. Those that restart the server with a model key stand last, as earlier ones expect
 * answers made without one.
 */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { ChatMessage, SpaceMeta } from '../src/common/chat';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { startHeldModel } from '../src/server/testing/held-model';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, composerIn, onlineMachineId, openAgentChat, send, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, signIn } from './desktop-app';
import { addTeammate, type Teammate } from './teammate';

const SCENE = { timeout: 400_000 };
/**
 * It is posted in one message with AUTH_POST, which lets the keyed test tell a removed secret from
 * a post that was never sent to the model.
 */
const SECRET = `ghp_${'a1B2'.repeat(9)}`;
/**
 * DECISION and REASON are stored as one memory, but a first answer is checked for the one and a
 * follow-up for the other.
 */
const DECISION = 'We decided on pricing of 12 euros a seat.';
const REASON = 'That is because small teams churned at 19.';
const AUTH_POST = 'I moved the auth tokens into the keychain.';
const DEPLOY_POST = 'Staging deploys run every night at two.';
const SHIPPED = 'Retry failed payouts';
const WAITING = 'Round refunds to cents';

/**
 * Stays null when the agent tools cannot be installed. beforeAll then returns before the variables
 * below are set, so afterAll uses optional calls and beforeEach skips.
 */
let bin: string | null;
let model: StubModel;
let github: StubGithub;
let app: DesktopApp;
let page: Page;
let member: Teammate;
let memberInRoom: Socket;
let orgId: string;
let roomId: string;
/**
 * Not cleared between tests, so a wait on it also matches older messages. A text to wait for must
 * differ from those sent before.
 */
const heardByMember: ChatMessage[] = [];

const call = (method: string, path: string, body?: object) => callAsPerson(app, method, path, body);
/**
 * Without exact, 'Ask Ardix' would also find 'Ask Ardix about this'. The default for within is
 * read at each call, so page may be assigned later.
 */
const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const dialog = () => page.getByRole('dialog');
const box = () => page.getByRole('textbox', { name: 'Ask Ardix' });
/**
 * exact keeps out 'Answer being written', which is an answer still under way.
 */
const answers = () => page.getByRole('article', { name: 'Answer', exact: true });
const posts = (text: string, within: Page | Locator = page) => within.locator('[data-post-key]', { hasText: text });

/**
 * Returns once the server has sent the post back to its author, so posts made one after another
 * keep their order. The whole text is compared: a post that came back altered, the one with the
 * secret included, would fail the wait.
 */
async function memberPosts(text: string, space: SpaceMeta = {}): Promise<void> {
  memberInRoom.emit('space-message', text, { space });
  await vi.waitUntil(() => heardByMember.some(({ content }) => content === text));
}

/** An issue whose agent has opened its pull request. */
async function issueInReview(title: string, machineId: string): Promise<string> {
  const work = { backend: 'claude-code', machineId, repoUrl: 'https://github.com/acme/payouts', autoStart: false };
  const { id } = await call('POST', '/issues', { orgId, title, ...work });
  // The first word of the title names the file, Retry.ts or Round.ts, so the two pull requests add
  // different ones.
  model.play([{ shell: `printf 'export {};\\n' > ${title.split(' ')[0]}.ts` }, 'It is done.']);
  await showPage(page, `/issues/${id}`);
  await button('Run now').click();
  await page.getByRole('link', { name: 'Review PR', exact: true }).waitFor();
  return id;
}

beforeAll(async () => {
  bin = await agentToolsBin();
  if (!bin) return;
  [model, github] = await Promise.all([startStubModel(), startStubGithub()]);
  github.createRepository('acme/payouts', { 'README.md': 'Payouts\n' });
  const prepare = (home: string) => {
    writeToolWrappers(join(home, 'bin'), { github });
    makeRepo(join(home, 'project'), { 'README.md': 'Payouts\n' });
  };
  app = await startAppWithTools(bin, model.url, prepare, { NUVRA_GITHUB_API: github.url });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
  orgId = (await call('POST', '/orgs', { name: 'Acme' })).org.id;
  member = addTeammate(app, 'Member');
  await member.call('POST', `/orgs/invites/${(await call('POST', `/orgs/${orgId}/invites`, {})).invite.code}/join`);
  await call('POST', '/workspace/github', { orgId, token: github.issueToken('owner') });
  await call('PATCH', `/brain/${orgId}/settings`, { spaceCapture: true });
  const decision = { scope: 'shared', kind: 'decision', title: 'Pricing per seat', content: `${DECISION} ${REASON}` };
  await call('POST', `/brain/${orgId}/memories`, decision);

  const machineId = await onlineMachineId(app);
  // The inner call returns when the pull request is open, so there is one to merge. The second
  // issue is left unmerged to be the one that needs attention.
  await call('POST', `/issues/${await issueInReview(SHIPPED, machineId)}/pull/merge`, { method: 'squash' });
  await issueInReview(WAITING, machineId);

  roomId = (await call('POST', '/rooms', { name: 'Backend', orgId })).id;
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'local', authMode: 'cli', seedContext: false };
  await call('POST', `/rooms/${roomId}/agents`, { ...seat, machineId, repoPath: join(app.home, 'project') });
  memberInRoom = await member.socket({ roomId }, '', (socket) =>
    socket.on('chat-message', (message) => heardByMember.push(message)),
  );
  await memberPosts(`${AUTH_POST} The old one was ${SECRET}.`);
  await memberPosts(DEPLOY_POST);
}, 600_000);
afterAll(async () => {
  member?.close();
  await app?.close();
  model?.stop();
  github?.stop();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

/**
 * insertText types into whatever has the focus, hence the click first. The button is looked up in
 * the same part of the page, as an open thread has a composer beside the room's.
 */
async function write(text: string, within: Page | Locator = page): Promise<void> {
  await composerIn(within).click();
  await page.keyboard.insertText(text);
  await button('Send prompt', within).click();
}

async function choose(item: string): Promise<void> {
  await button('More room actions').click();
  await page.getByRole('menu').getByText(item).click();
  await page.getByRole('menu').waitFor({ state: 'detached' });
}

it('/ask is answered beside an agent at work, which gets nothing of it', SCENE, async () => {
  // A Promise runs its callback at once, so finish is set before it is used; the ! tells the
  // compiler, which cannot see that.
  let finish!: (reply: string) => void;
  const reply = new Promise<string>((resolve) => (finish = resolve));
  model.play(() => reply);
  await showPage(page, `/room/${roomId}`);
  await openAgentChat(page);
  await send(page, 'Speed up the ledger export');
  // Makes sure that the agent is at work before the question goes out. Its reply is held until
  // finish() is called, so the link awaited next has to come while it is still busy.
  await button('Stop generating').waitFor();
  await send(page, '/ask What did we decide about pricing?');
  await page.getByRole('link', { name: 'Pricing per seat' }).waitFor();
  finish('The ledger export now streams its rows.');
  await page.getByText('The ledger export now streams its rows.').first().waitFor();
  // The turn has to be over before the requests are searched, or a late one could be missed. The
  // words searched for occur in the question but not in the memory.
  await button('Send prompt').waitFor();
  expect(model.requests.filter(({ body }) => JSON.stringify(body).includes('decide about pricing?'))).toEqual([]);
});

it('in a space Ardix answers in a thread, about a selection, and by itself', SCENE, async () => {
  await page
    .getByRole('complementary', { name: 'Room panel' })
    .getByRole('button', { name: /^general/ })
    .click();
  await posts(DEPLOY_POST).hover();
  await posts(DEPLOY_POST).getByRole('button', { name: /reply/i }).click();
  const thread = page.getByRole('complementary', { name: 'Thread' });
  await write('@Ardix what did we decide about pricing?', thread);
  await posts(DECISION, thread).getByRole('link', { name: 'Pricing per seat' }).waitFor();
  await vi.waitUntil(() => heardByMember.some(({ content, space }) => content.includes(DECISION) && space?.threadId));
  await button('Close thread').click();
  await thread.waitFor({ state: 'detached' });

  await memberPosts('Is the seat pricing too low, @Owner?');
  // Scrolling takes the button away, and the feed may still be settling.
  await vi.waitUntil(async () => {
    // selectText sends no mouse or key event; pressing Shift supplies one and leaves the selection
    // as it is. A failed click is swallowed, since the visible tag, not the click, ends the loop.
    await page.getByText('Is the seat pricing too low').first().selectText();
    await page.keyboard.press('Shift');
    await button('Ask Ardix about this')
      .click({ timeout: 2000 })
      .catch(() => {});
    return button('Remove tagged context').isVisible();
  });
  await write('@Ardix what do we know about this?');
  await posts('what do we know about this?').locator('blockquote').waitFor();
  await posts(DECISION).getByRole('link', { name: 'Pricing per seat' }).waitFor();

  await choose('Ardix: step in when useful');
  // Posts made before the server has stored the setting could go by unanswered.
  await vi.waitUntil(async () => (await call('GET', `/rooms/${roomId}/spaces`)).spaces[0].ambientVorn);
  await memberPosts('Thanks everyone, that was quick.');
  await memberPosts('What is the salary of the new designer?', { offRecord: true });
  await memberPosts('When do staging deploys run?');
  await posts('Stepped in').getByText(DEPLOY_POST).waitFor();
  await choose('Ardix ambient log');
  const decision = (reason: string) => dialog().getByRole('listitem').filter({ hasText: reason }).textContent();
  // textContent joins neighbouring elements without a space, which gives '#generalMember:' here.
  expect(await decision('Answered a team-fact')).toMatch(/^Replied.*#generalMember: When do staging deploys run\?$/);
  expect(await decision('Social chat')).toMatch(/^Stayed quiet.*Thanks everyone/);
  // The entry ends at the name of the space, so neither the author nor the words of the off-record
  // message follow it.
  expect(await decision('Off-record message')).toMatch(/#general$/);
});

const askScreen = () => showPage(page, `/ask?org=${orgId}`);

/** Sends what stands in the composer, and answers the answer's row. */
async function answered(): Promise<Locator> {
  // Before that Enter does nothing.
  await page.getByRole('button', { name: 'Send prompt', disabled: false }).waitFor();
  // nth counts from zero: with two answers on the page, nth(2) is the third, which does not exist
  // yet. The count must be taken before Enter, or a quick answer would be counted in and the
  // locator would wait for one more.
  const answer = answers().nth(await answers().count());
  await page.keyboard.press('Enter');
  await answer.waitFor();
  return answer;
}

/** Each suggestion with what its answer says, one of its sources, and what that opens. */
const SUGGESTIONS: [question: string, says: string, source: string, opens: () => Locator][] = [
  ['What shipped this week?', SHIPPED, SHIPPED, () => page.getByRole('heading', { name: SHIPPED })],
  ['What did we decide about pricing?', DECISION, 'Pricing per seat', () => dialog().getByText(DECISION)],
  ['Who worked on auth recently?', 'Member', 'Backend', () => page.getByRole('heading', { name: 'Backend' })],
  ['What needs my attention today?', WAITING, WAITING, () => page.getByRole('heading', { name: WAITING })],
];

/**
 * Runs the same course with and without a model key; outcome is the label that the dialog behind
 * 'Why this answer?' must then show. Opening a source can leave the ask screen, so each round
 * opens it again.
 */
async function askTheSuggestions(outcome: string): Promise<void> {
  for (const [question, says, source, opens] of SUGGESTIONS) {
    await askScreen();
    await button(question).click();
    const answer = await answered();
    await answer.locator('li, p', { hasText: says }).first().waitFor();
    await answer.getByRole('link', { name: source }).first().click();
    await opens().first().waitFor();
  }
  await askScreen();
  await button('What did we decide about pricing?').click();
  await answered();
  // The composer has kept the focus.
  await page.keyboard.insertText('and why?');
  // 'and why?' names no subject, so finding REASON depends on the question before it.
  const followUp = await answered();
  await followUp.getByText(REASON).first().waitFor();
  await button('Why this answer?', followUp).click();
  await dialog().getByText(outcome, { exact: true }).waitFor();
}

it('without a key the answers are quotations whose sources open', SCENE, async () => {
  await askScreen();
  await page.getByText('ASK_NUVRA_ANTHROPIC_API_KEY').waitFor();
  await page.getByRole('region', { name: 'Daily digest' }).getByRole('link', { name: WAITING }).first().waitFor();
  await askTheSuggestions('Fallback');

  // A session opens at the message, whose words light up.
  await askScreen();
  await box().fill('When do the staging deploys run?');
  await (await answered()).getByRole('link', { name: 'Backend' }).first().click();
  await posts(DEPLOY_POST).first().waitFor();
  // Highlights of this kind add no elements to the page, so the check asks the browser's highlight
  // registry.
  await vi.waitUntil(() => page.evaluate(() => CSS.highlights.has('lit-words')));

  await askScreen();
  await box().fill('How tall do giraffes grow?');
  await button('Why this answer?', await answered()).click();
  await dialog().getByText('Empty', { exact: true }).waitFor();
  await dialog().getByText('No sources were retrieved.').waitFor();
});

it('an issue is asked about, and a correction becomes a proposal', SCENE, async () => {
  await askScreen();
  await page.getByRole('link', { name: WAITING }).filter({ hasText: 'In review' }).first().click();
  await button('Ask Ardix').click();
  await button('Remove tagged context').waitFor();
  await box().fill('What is this about?');
  // The question is found again with what it is about.
  await askScreen();
  await button('Remove tagged context').waitFor();
  // Nothing is typed here: answered() sends the text that was filled in before the screen was
  // opened again.
  const answer = await answered();
  await answer.getByRole('link', { name: WAITING }).first().waitFor();
  await button('Correct this', answer).click();
  await dialog().getByLabel('Correction').fill('Refunds are rounded half to even.');
  await button('Save correction').click();
  await page.getByText('Thanks — your correction was saved to the team brain.').waitFor();
  const { memories } = await call('GET', `/brain/${orgId}/memories?status=proposed`);
  expect(JSON.stringify(memories)).toContain('rounded half to even');
});

/** Says again what each source says, with its number. */
const citeAll = ({ prompt }: { prompt: string }) =>
  [...prompt.matchAll(/^(\[\d+\]) (.*(?:\n.+)*)/gm)]
    .map(([, n, text]) => `- ${text!.replace(/\n/g, ' ')} ${n}`)
    .join('\n');

const restartWith = (vendor: string, url: string) =>
  app.restartServer({ [`ASK_NUVRA_${vendor}_API_KEY`]: 'model-key-0123456789', [`NUVRA_${vendor}_API`]: url });

it.each([
  ['ANTHROPIC', 'messages'],
  ['OPENAI', 'chat'],
])('with a key of %s its model writes them, and gets no secret', SCENE, async (vendor, format) => {
  await restartWith(vendor, model.url);
  // With citeAll a source of two lines, '[2] A' and 'B', comes back as '- A B [2]'. The answers
  // thus repeat what the sources say, and the checks made without a key hold here as well.
  model.play(undefined, citeAll);
  await askTheSuggestions('Answered');
  // An empty set would fail too, so at least one request must have been made. For the second
  // vendor, the requests of the first must be gone by then.
  expect(new Set(model.sideRequests.map((request) => request.format))).toEqual(new Set([format]));
  const sent = JSON.stringify(model.sideRequests.map(({ body }) => body));
  expect([sent.includes(AUTH_POST), sent.includes(SECRET)]).toEqual([true, false]);
});

it(
  'an answer arrives piece by piece, and Stop closes the connection to the model',
  SCENE,
  async ({ onTestFinished }) => {
    const held = await startHeldModel();
    onTestFinished(held.stop);
    await restartWith('ANTHROPIC', held.url);
    await askScreen();
    // Asked for before Enter, so that the request cannot arrive unnoticed.
    const request = held.next();
    await box().fill('What is our pricing?');
    await box().press('Enter');
    const answer = await request;
    answer.say('Twelve euros');
    const live = page.getByRole('article', { name: 'Answer being written' });
    await live.getByText('Twelve euros').waitFor();
    // Typed while the answer is being written; stopping must leave it in the box.
    await box().fill('And for students?');
    await button('Stop generating').click();
    // Waits for the connection to close at the model's end, so a Stop that merely hid the answer
    // would hang here.
    await answer.closed;
    await live.waitFor({ state: 'detached' });
    expect([await box().inputValue(), await page.getByRole('alert').count()]).toEqual(['And for students?', 0]);
    await page.getByText('What is our pricing?').waitFor();
  },
);
