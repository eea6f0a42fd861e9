import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Locator, Page } from 'playwright-core';
import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { OrgMember, OrgRole } from '../src/common/workspaces';
import { makeRemote, makeRepo, writeFiles } from '../src/main/worker/testing/git-fixture';
import { enter } from '../src/server/testing/room';
import { clientOf } from '../src/server/testing/server';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { launchBrowser } from '../test/browser';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { type StubMail, startStubMail } from '../test/stub-mail';
import { createAccount, type DesktopApp, enterAccount, signIn, startDesktopApp } from './desktop-app';
import { saveGithubToken } from './steps';

const OWNER = { email: 'owner@example.com', name: 'Owner' };
const TEAM_KEY = 'sk-ant-key-of-the-team-4321';

const keyFolder = mkdtempSync(join(tmpdir(), 'nuvra-github-'));
const sockets: Socket[] = [];
let bin: string | null;
let model: StubModel;
let github: StubGithub;
let mail: StubMail;
let app: DesktopApp;
let page: Page;
/** The system's browser; each tab of it has cookies of its own. */
let browser: Browser;

type Account = Awaited<ReturnType<typeof accountOf>>;
/** Who is signed in to the app, and those who join. */
let me: Account;
let colleague: Account;
let guest: Account;
let team: string;

beforeAll(async () => {
  [bin, model, github, mail] = await Promise.all([
    agentToolsBin(),
    startStubModel(),
    startStubGithub(),
    startStubMail(),
  ]);
  app = await startDesktopApp({
    env: {
      ...github.signInEnv(keyFolder),
      NUVRA_SANDBOX_API: github.url,
      NUVRA_SMTP_URL: mail.smtpUrl,
      NUVRA_MAIL_FROM: mail.from,
      IS_SANDBOX: '1',
      ...(bin && { PATH: `${bin}:${process.env.PATH}` }),
    },
  });
  github.signIn.appCallback = `${app.serverUrl}/github/callback`;
  await signIn(app, OWNER);
  page = await app.page();
  browser = await launchBrowser();
  const tab = await browse(`${app.serverUrl}/sign-in`);
  await enterAccount(tab, OWNER);
  await tab.waitForURL('**/profile');
  me = await accountOf(tab);
}, 600_000);
afterAll(async () => {
  for (const socket of sockets) socket.disconnect();
  await browser?.close();
  await app?.close();
  for (const stub of [model, github, mail]) stub?.stop();
  rmSync(keyFolder, { recursive: true });
});

async function browse(url: string): Promise<Page> {
  const tab = await browser.newPage();
  await tab.goto(url);
  return tab;
}

/** Whoever is signed in in this tab, with the calls that an app of theirs would make. */
async function accountOf(tab: Page) {
  const url = `${app.serverUrl}/desktop-auth?state=${'0'.repeat(32)}&scheme=nuvra`;
  const html = await (await tab.request.post(url, { headers: { origin: app.serverUrl } })).text();
  const code = /auth\?code=(\w+)/.exec(html)![1];
  const claim = await tab.request.post(`${app.serverUrl}/api/auth/pairing/claim`, { data: { code } });
  const { token, user } = await claim.json();
  return { id: user.id as string, tab, ...clientOf(app.serverUrl, token, sockets) };
}

const shown = (locator: Locator) => locator.filter({ visible: true });
const button = (name: string, within: Page | Locator = page) =>
  shown(within.getByRole('button', { name, exact: true }));
const field = (label: string) => shown(page.getByLabel(label, { exact: true }));
const says = (text: string | RegExp) => shown(page.getByText(text)).first().waitFor();
const confirm = (action: string) => button(action, page.getByRole('dialog')).click();
const membersOf = async (orgId: string): Promise<OrgMember[]> =>
  (await me.call('GET', `/orgs/${orgId}/members`)).body.members;
const tabShows = (name: string) => shown(page.getByRole('heading', { name, exact: true, level: 2 })).waitFor();

async function openTab(name: string): Promise<void> {
  await button(name, page.getByRole('navigation', { name: 'Settings' })).click();
  await tabShows(name);
}

async function openWindow(path: string): Promise<Page> {
  const before = app.pages();
  await page.evaluate(`ploveDesktop.openWindow(${JSON.stringify(path)})`);
  return vi.waitUntil(() => app.pages().find((other) => !before.includes(other)));
}

/** Goes on in a new window at this address. */
async function openPath(path: string): Promise<void> {
  const former = page;
  page = await openWindow(path);
  await former.close();
}

async function openSettings(orgId: string, tab: string): Promise<void> {
  await openPath(`/settings?org=${orgId}&tab=${tab}`);
  const { name } = (await me.call('GET', `/orgs/${orgId}`)).body.org;
  await says(`Settings for ${name}.`);
}

/** The person comes back from the browser. Without a display a window never loses the focus by itself. */
const comeBack = () =>
  page.evaluate(`for (const focused of [false, true]) {
    document.hasFocus = () => focused;
    window.dispatchEvent(new Event('focus'));
  }`);

it('a team gets its name, its domain and a picture; bad input gets a sentence and stays', async () => {
  team = (await me.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  await openSettings(team, 'keys');
  for (const [item, tab] of [
    ['Account Settings', 'Profile'],
    ['Invite Members', 'Members'],
    ['Workspace Settings', 'General'],
  ] as const) {
    await page.getByRole('button', { name: /Team/, expanded: false }).first().click();
    await page.getByText(item).click();
    await tabShows(tab);
  }

  for (const [name, domains, sentence, left = domains] of [
    ['  ', '', 'The workspace needs a name.'],
    ['Acme', 'acme.example, none', '“none” isn’t an e-mail domain.'],
    ['Acme', 'acme.example,  b.example c.example', 'Workspace settings saved', 'acme.example, b.example, c.example'],
  ] as const) {
    await field('Workspace name').fill(name);
    await field('Allowed email domains').fill(domains);
    await button('Save changes').click();
    await says(sentence);
    await expect.poll(() => field('Allowed email domains').inputValue()).toBe(left);
  }
  await says('Settings for Acme.');

  const choose = (buffer: Buffer) =>
    page.locator('input[type=file]').last().setInputFiles({ name: 'picture.png', mimeType: 'image/png', buffer });
  await choose(Buffer.from('No picture'));
  await says("That file isn't an image we can read");
  await choose(await me.tab.screenshot());
  await says('Workspace picture updated');
  const { org } = (await me.call('GET', `/orgs/${team}`)).body;
  expect(org.allowedDomains).toEqual(['acme.example', 'b.example', 'c.example']);
  await me.tab.goto(org.avatarUrl);
  expect(await me.tab.evaluate('[document.images[0].naturalWidth, document.images[0].naturalHeight]')).toEqual([
    512, 512,
  ]);
});

it('newcomers join in the browser by link, by e-mail and by domain, and by nothing else', async () => {
  const stranger = await browse(`${app.serverUrl}/sign-up`);
  await stranger.getByRole('heading', { name: 'You need an invite' }).waitFor();

  await openTab('Members');
  await button('Create link').click();
  await says('Member invite link created and copied');
  const linked = await browse(await page.evaluate<string>('navigator.clipboard.readText()'));
  await createAccount(linked, { email: 'colleague@example.com', name: 'Colleague' });
  await linked.locator('a[href="/download"]').waitFor();
  colleague = await accountOf(linked);

  await field('Email addresses to invite').fill('guest@example.com, nonsense');
  await button('Send 2 invites').click();
  await says('Invite sent to guest@example.com.');
  const link = await mail.linkTo('guest@example.com');
  // Both have the form before them when the link is still unused.
  const [mailed, forwarded] = [await browse(link), await browse(link)];
  await forwarded.getByRole('link', { name: 'Create an account' }).click();
  await createAccount(mailed, { email: 'guest@example.com', name: 'Guest' });
  await mailed.getByText('Welcome to Acme').waitFor();
  guest = await accountOf(mailed);
  await createAccount(forwarded, { email: 'second@example.com', name: 'Second' });
  await forwarded.getByText(/No account was created|used already/).waitFor();
  await forwarded.close();

  await stranger.getByLabel(/allows/).fill('staff@acme.example');
  await stranger.getByRole('button', { name: 'Send me a link' }).click();
  await stranger.goto(await mail.linkTo('staff@acme.example'));
  await stranger.getByLabel('Name').fill('Staff');
  await stranger.getByLabel('Password').fill('a long enough password');
  await stranger.getByRole('button', { name: 'Create account' }).click();
  await stranger.waitForURL('**/profile');
  await stranger.close();

  await openTab('General');
  await openTab('Members');
  await field('Role for Colleague').selectOption('admin');
  await expect
    .poll(async () => (await membersOf(team)).map(({ name, role }) => `${name}: ${role}`))
    .toEqual(['Owner: owner', 'Colleague: admin', 'Guest: member', 'Staff: member']);
  await button('Revoke').click();
  await says('No active invite links.');
});

it('the team’s key reaches a real Claude Code run, its tokens show, and with a plan the run gets no key', async ({
  skip,
}) => {
  await openTab('API keys');
  const key = field('Workspace Anthropic key');
  await key.fill('sk-ant two');
  await key.press('Enter');
  await says('That doesn’t look like an API key.');
  await expect.poll(() => key.inputValue()).toBe('sk-ant two');
  await key.fill(TEAM_KEY);
  await key.press('Enter');
  await says('…4321');
  expect(await page.content()).not.toContain(TEAM_KEY);
  if (!bin) skip('no registry to install the agent tools from');

  vi.stubEnv('HOME', app.home);
  writeFiles(app.home, { '.gitconfig': '[user]\nname = Owner\nemail = owner@example.com\n' });
  makeRemote(app.home, 'team/project', makeRepo(join(app.home, 'start'), { 'README.md': 'One\n' }));
  vi.unstubAllEnvs();
  const roomId = (await me.call('POST', '/rooms', { name: 'Session', orgId: team, visibility: 'team' })).body.id;
  const seat = { label: 'Bolt', backend: 'claude-code', runtime: 'cloud', authMode: 'server' };
  const repoUrl = 'https://github.com/team/project';
  const agentId = (await colleague.call('POST', `/rooms/${roomId}/agents`, { ...seat, repoUrl })).body.id;
  const window = await enter(colleague, roomId);

  /** Has the agent answer once, and gives all headers that the model saw. */
  async function run(env: object): Promise<string> {
    writeFiles(join(app.home, 'server', 'agents', agentId, 'home'), {
      '.gitconfig': `[url "file://${app.home}/remotes/"]\ninsteadOf = https://github.com/\n`,
      '.claude/settings.json': JSON.stringify({ env: { ANTHROPIC_BASE_URL: model.url, ...env } }),
    });
    model.play({ say: 'Done.', usage: { input: 4200, output: 77 } });
    await window.begin(agentId, 'Say something');
    await expect.poll(() => window.statuses[agentId]).toBe('idle');
    return JSON.stringify(model.requests[0]!.headers);
  }

  expect(await run({})).toContain(TEAM_KEY);
  await openTab('Plan & usage');
  await page.getByRole('row', { name: /claude-code Rooms 4\.2k 77 1/ }).waitFor();
  await page.getByText(/^Hosted sandbox minutes[1-9] \/ ∞$/).waitFor();

  await openTab('API keys');
  await page.getByRole('radiogroup', { name: 'Claude Code sign-in' }).getByLabel('Plan').click();
  await says('Claude plan');
  // In place of a sign-in from the agent's terminal.
  const headers = await run({ ANTHROPIC_AUTH_TOKEN: 'sign-in-of-the-plan' });
  expect([headers.includes('sign-in-of-the-plan'), headers.includes(TEAM_KEY)]).toEqual([true, false]);
  const auth = await colleague.call('GET', `/rooms/${roomId}/agents/${agentId}/sandbox/auth`);
  expect(auth.body.mode).toBe('subscription');
});

it('GitHub is connected by token, by OAuth and as the App, and no secret is stored in the clear', async () => {
  await openTab('GitHub');
  await saveGithubToken(page, 'ghp_unknown');
  await says('GitHub doesn’t accept that.');
  await saveGithubToken(page, github.issueToken('pasted'));
  await says('@pasted');
  await button('Disconnect').click();
  await confirm('Disconnect');

  async function flow(start: string, { tab }: Account, lastPage: string) {
    const before = app.opened().length;
    await button(start).click();
    await button('Opening GitHub…').waitFor();
    await tab.goto(await vi.waitUntil(() => app.opened()[before]));
    await tab.getByText(lastPage).waitFor();
    await comeBack();
  }
  await flow('Connect GitHub', colleague, 'signed in to Nuvra as somebody other');
  await flow('Connect GitHub', me, 'Connected');
  await says('@octo');
  await flow('Install Nuvra', me, 'Connected');
  await says('Nuvra GitHub App · octo-org');

  const data = join(app.home, 'server');
  const files = readdirSync(data, { withFileTypes: true }).filter((entry) => entry.isFile());
  const stored = files.map(({ name }) => readFileSync(join(data, name), 'latin1')).join('');
  expect([TEAM_KEY, ...github.tokens.keys()].filter((secret) => stored.includes(secret))).toEqual([]);
});

/** A team of the colleague's, who is its owner; the guest is a member. */
async function colleaguesTeam(name: string, role: 'admin' | 'member') {
  const id: string = (await colleague.call('POST', '/orgs', { name })).body.org.id;
  const invite = async (role: string) =>
    (await colleague.call('POST', `/orgs/${id}/invites`, { role })).body.invite.code as string;
  await guest.call('POST', `/orgs/invites/${await invite('member')}/join`);
  return { id, code: await invite(role) };
}

const teams = {} as Record<OrgRole, string>;

it('an invite link that is clicked in the app is redeemed there', async () => {
  await openPath('/org-invite/revoked');
  await says('This invite isn’t valid any more.');

  const joined = await colleaguesTeam('Clicked', 'member');
  const roomId = (await colleague.call('POST', '/rooms', { name: 'Lobby' })).body.id;
  const { code } = (await colleague.call('POST', `/auth/${roomId}/invite`, { role: 'editor' })).body;
  await openPath(`/invite/${code}`);
  await shown(page.locator('main').getByText('Lobby')).first().waitFor();

  const content = `[Come in](${app.serverUrl}/org-invite/${joined.code})`;
  const { doc } = (await me.call('POST', '/docs', { title: 'Welcome', content })).body;
  const opened = app.opened().length;
  await openPath(`/docs/${doc.id}`);
  await page.getByRole('link', { name: 'Come in' }).click();
  await says('Joined team “Clicked”');
  expect(app.opened()).toHaveLength(opened);

  const administered = await colleaguesTeam('Administered', 'admin');
  await me.call('POST', `/orgs/invites/${administered.code}/join`);
  Object.assign(teams, { owner: team, admin: administered.id, member: joined.id });
});

it.for<OrgRole>(['member', 'admin', 'owner'])(
  'the controls of a team’s %s are what the server allows',
  async (role) => {
    const orgId = teams[role];
    const org = `/orgs/${orgId}`;
    const admin = role === 'owner' ? { id: colleague.id, name: 'Colleague' } : { id: me.id, name: 'Owner' };
    const { name } = (await me.call('GET', org)).body.org;
    await openSettings(orgId, 'usage');
    const [ALL, MANAGERS, OWNERS] = [['owner', 'admin', 'member'], ['owner', 'admin'], ['owner']];
    // Where a request would do harm it carries input that fails only once the right has been checked.
    const table: Record<string, [control: Locator, may: string[], method: string, path: string, body?: object][]> = {
      General: [
        [field('Workspace name'), MANAGERS, 'PATCH', org, { name }],
        [page.getByRole('button', { name: /picture$/ }), MANAGERS, 'PUT', `${org}/avatar`, { dataUrl: '' }],
        [field('New owner'), OWNERS, 'POST', `${org}/transfer`, { userId: me.id }],
        [field('Name of the workspace to delete'), OWNERS, 'DELETE', org, { confirm: '' }],
      ],
      Members: [
        [field('Role for Guest'), MANAGERS, 'PATCH', `${org}/members/${guest.id}`, { role: 'member' }],
        [field(`Role for ${admin.name}`), OWNERS, 'PATCH', `${org}/members/${admin.id}`, { role: 'admin' }],
        [button('Remove Guest'), MANAGERS, 'DELETE', `${org}/members/nobody`],
        [button('Create link'), MANAGERS, 'POST', `${org}/invites`, {}],
        [field('Email addresses to invite'), MANAGERS, 'POST', `${org}/invites/email`, { emails: [] }],
      ],
      'API keys': [
        [field('Workspace OpenAI key'), MANAGERS, 'PUT', `${org}/openai-key`, { apiKey: '' }],
        [field('Your OpenAI key'), ALL, 'POST', '/auth/openai-byok-key', { apiKey: '' }],
      ],
      GitHub: [
        [
          button('Connect GitHub').or(button('Disconnect')),
          MANAGERS,
          'POST',
          '/workspace/github/oauth/start',
          { orgId },
        ],
        [
          button('Install Nuvra').or(button('Disconnect app')),
          MANAGERS,
          'POST',
          '/workspace/github/app/install',
          { orgId },
        ],
      ],
      'Cloud sandboxes': [
        [
          field('Blaxel API key'),
          MANAGERS,
          'PUT',
          '/workspace/sandbox-account/key',
          { orgId, apiKey: '', workspace: '' },
        ],
      ],
    };

    for (const [tab, rows] of Object.entries(table)) {
      await openTab(tab);
      await says(/^(Workspace profile|Invites|Your keys|Connection|Blaxel API key)$/);
      for (const [control, may, method, path, body] of rows) {
        const isUsable = async () => (await control.count()) > 0 && control.isEnabled();
        await expect.poll(isUsable, { message: String(control) }).toBe(may.includes(role));
        expect((await me.call(method, path, body)).status !== 403, `${method} ${path}`).toBe(may.includes(role));
      }
    }
  },
);

it('a right that is lost while the page is open gets a sentence, and who is removed is out of the open room', async () => {
  const member = `/orgs/${teams.admin}/members/${me.id}`;
  await openSettings(teams.admin, 'general');
  await field('Workspace name').fill('Renamed');
  await colleague.call('PATCH', member, { role: 'member' });
  await says('Only owners and admins can change these.');
  // The text that can't be saved any more stands apart from the name that holds.
  await says('Renamed');
  expect(await field('Workspace name').inputValue()).toBe('Administered');
  expect(await field('Workspace name').isEnabled()).toBe(false);

  const session = { name: 'Shared work', orgId: teams.admin, visibility: 'team' };
  await openPath(`/room/${(await colleague.call('POST', '/rooms', session)).body.id}`);
  const room = shown(page.locator('main').getByText('Shared work')).first();
  await room.waitFor();
  await colleague.call('DELETE', member);
  await room.waitFor({ state: 'hidden' });
});

it('the owner removes a member, hands the team on, and deletes it once it is theirs again', async () => {
  await openSettings(team, 'members');
  await button('Remove Guest').click();
  await confirm('Remove');
  await says('Owner · 3 members');

  await openTab('General');
  await field('New owner').selectOption(colleague.id);
  await button('Transfer').click();
  await confirm('Transfer');
  await says('Ownership transferred');
  await says('Admin · 3 members');

  await colleague.call('POST', `/orgs/${team}/transfer`, { userId: me.id });
  await openTab('Members');
  await openTab('General');
  await field('Name of the workspace to delete').fill('acme');
  expect(await button('Delete workspace').isEnabled()).toBe(false);
  await field('Name of the workspace to delete').fill('Acme');
  await button('Delete workspace').click();
  await confirm('Delete');
  await shown(page.getByRole('heading', { name: 'Settings', level: 1 })).waitFor({ state: 'hidden' });
  expect((await colleague.call('GET', `/orgs/${team}`)).status).toBe(403);
});

it('a new name shows in the window and to others', async () => {
  await openPath('/profile');
  await field('Display name').fill('Founder');
  await field('Display name').press('Enter');
  await says('Saved — workspace members see the new name in sessions.');
  expect((await membersOf(teams.member)).map(({ name }) => name)).toContain('Founder');
});

it('“Run agents on this computer” stops the worker, a second window follows, and a refused change is put back', async () => {
  const isOnline = async () => (await me.call('GET', '/machines')).body.machines[0]?.online;
  const switchIn = (window: Page, checked: boolean) =>
    window.getByRole('switch', { name: 'Run agents on this computer', checked });
  await expect.poll(isOnline).toBe(true);
  await openPath('/preferences');
  const second = await openWindow('/preferences');
  await switchIn(second, true).waitFor();

  await switchIn(page, true).click();
  await expect.poll(isOnline).toBe(false);
  await switchIn(second, false).click();
  await switchIn(page, true).waitFor();
  await expect.poll(isOnline).toBe(true);

  const file = join(app.home, 'app', 'settings.json');
  rmSync(file);
  mkdirSync(join(file, 'in-the-way'), { recursive: true });
  await switchIn(page, true).click();
  await says('The settings could not be saved on this computer.');
  await switchIn(page, true).waitFor();
});
