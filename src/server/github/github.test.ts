import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { Reply, type StubGithub, startStubGithub } from '../../../test/stub-github';
import { configFromEnv, configWarnings } from '../core/config';
import { githubToken } from '../keys/github';
import { PASSWORD, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { githubAppToken } from './app-token';

const STARTS = { oauth: '/workspace/github/oauth/start', app: '/workspace/github/app/install' };
type Kind = keyof typeof STARTS;

const folder = mkdtempSync(join(tmpdir(), 'nuvra-github-'));
let github: StubGithub;
let server: TestServer;
let owner: TestPerson;
let admin: TestPerson;
let team: string;
/** The cookies of their browsers. */
const browsers = new Map<TestPerson, string>();

const signIn = (who: TestPerson, next = '') =>
  fetch(`${server.url}/sign-in`, {
    method: 'POST',
    redirect: 'manual',
    headers: { origin: server.url },
    body: new URLSearchParams({ email: who.email, password: PASSWORD, next }),
  });

beforeAll(async () => {
  github = await startStubGithub();
  const { githubApi, githubWeb, githubOauth, githubApp } = configFromEnv(github.signInEnv(folder));
  server = await startTestServer({ config: { githubApi, githubWeb, githubOauth, githubApp } });
  github.signIn.appCallback = `${server.url}/github/callback`;
  [owner, admin] = [await server.person('Owner'), await server.person('Admin')];
  for (const who of [owner, admin]) browsers.set(who, (await signIn(who)).headers.get('set-cookie')!.split(';')[0]!);
});
beforeEach(async () => {
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${team}/invites`, { role: 'admin' })).body.invite;
  await admin.call('POST', `/orgs/invites/${code}/join`);
  github.requests.length = 0;
});
afterAll(async () => {
  await server.close();
  github.stop();
  rmSync(folder, { recursive: true });
});

/** Begins a flow as the admin and goes through GitHub; answers the address that GitHub sends the browser back to. */
async function throughGithub(kind: Kind): Promise<URL> {
  const { url } = (await admin.call('POST', STARTS[kind], { orgId: team })).body;
  return new URL((await fetch(url, { redirect: 'manual' })).headers.get('location')!);
}

/** The browser's last page. */
async function comeBack(url: URL, who?: TestPerson) {
  const response = await fetch(url, { headers: { cookie: (who && browsers.get(who)) ?? '' } });
  return { query: Object.fromEntries(new URL(response.url).searchParams), text: await response.text() };
}

const status = async () => (await owner.call('GET', `/workspace/github?orgId=${team}`)).body;
const exchanges = () => github.requests.filter(({ path }) => path === '/login/oauth/access_token');
const NOTHING = { connected: false, appConnected: false };

describe.each<[Kind, string, object]>([
  ['oauth', 'connected', { connected: true, login: 'octo', appConnected: false }],
  ['app', 'app', { connected: false, appConnected: true, appAccountLogin: 'octo-org' }],
])('the %s flow', (kind, outcome, connected) => {
  test('outlasts a restart and a sign-in on the way, and works once', async () => {
    const back = await throughGithub(kind);
    await server.restart();
    // The first request may meet a connection that the restart has closed.
    expect((await comeBack(back).catch(() => comeBack(back))).text).toContain('Sign in to Nuvra');
    const next = back.pathname + back.search;
    expect((await signIn(admin, next)).headers.get('location')).toBe(next);
    expect((await comeBack(back, admin)).query).toEqual({ github: outcome, org: team });
    expect(await status()).toMatchObject(connected);

    const again = await comeBack(back, admin);
    expect([again.query.github, exchanges().length]).toEqual(['error', 1]);
    expect(again.text).toContain('This link has been used already or is too old.');
  });

  test.each<[string, (back: URL) => unknown, string]>([
    ['another person’s browser', () => owner, 'somebody other than who began'],
    [
      'a right that was lost',
      () => owner.call('PATCH', `/orgs/${team}/members/${admin.id}`, { role: 'member' }),
      'Only owners and admins',
    ],
    ['a state that is too old', () => server.ctx.db.exec('UPDATE github_flows SET expires_at = 1'), 'too old'],
    ['a no at GitHub', (back) => back.searchParams.set('error', 'access_denied'), 'wasn’t allowed on GitHub'],
  ])('is refused before the code is exchanged for %s', async (_, interfere, sentence) => {
    const back = await throughGithub(kind);
    const who = (await interfere(back)) === owner ? owner : admin;
    expect((await comeBack(back, who)).text).toContain(sentence);
    // The code that somebody else's browser carried is of no use to whoever began, either.
    expect((await comeBack(back, admin)).query.github).toBe('error');
    expect(exchanges()).toEqual([]);
    expect(await status()).toMatchObject(NOTHING);
  });

  test('stores nothing when the right is lost while GitHub answers', async () => {
    const back = await throughGithub(kind);
    const undo = github.route('POST /login/oauth/access_token', async () => {
      await owner.call('DELETE', `/orgs/${team}/members/${admin.id}`);
      return { access_token: github.issueToken('octo') };
    });
    const { text } = await comeBack(back, admin);
    undo();
    expect(text).toContain('not a member of that workspace');
    expect(await status()).toMatchObject(NOTHING);
  });
});

test('somebody else’s installation doesn’t count, and one’s own is found on any page of the list', async () => {
  const own = Array.from({ length: 120 }, (_, id) => ({ id: 100 + id, account: `org-${id}`, users: ['octo'] }));
  github.installations.push({ id: 7, account: 'victim', users: ['victim'] }, ...own);
  const back = await throughGithub('app');
  back.searchParams.set('installation_id', '7');
  expect((await comeBack(back, admin)).text).toContain('doesn’t list that installation');
  expect(await status()).toMatchObject(NOTHING);
  await comeBack(await throughGithub('app'), admin);
  expect((await status()).appAccountLogin).toBe('octo-org');
});

test('the App’s token is shared until shortly before it ends, and an installation that is gone is forgotten', async () => {
  const token = () => githubAppToken(server.ctx, team);
  expect(await token()).toBeNull();
  await comeBack(await throughGithub('app'), admin);

  const repair = github.route('POST /app/installations/:id/access_tokens', () => new Reply(500));
  await expect(token()).rejects.toThrow('Try again later');
  repair();

  github.signIn.tokenLifetimeMs = 60_000;
  const [first, second] = await Promise.all([token(), token()]);
  expect([second, github.tokens.get(first!)]).toEqual([first, 'nuvra-test[bot]']);
  expect(await token()).not.toBe(first);

  github.installations.pop();
  expect(await token()).toBeNull();
  expect(await status()).toMatchObject(NOTHING);

  github.signIn.tokenLifetimeMs = 60 * 60_000;
  await comeBack(await throughGithub('app'), admin);
  expect(await token()).toBe(await token());
  expect((await admin.call('DELETE', `/workspace/github/app?orgId=${team}`)).body).toMatchObject(NOTHING);
  expect(await token()).toBeNull();
});

test('no token and no state lies in the server’s folder in the clear', async () => {
  await comeBack(await throughGithub('oauth'), admin);
  const state = (await throughGithub('app')).searchParams.get('state')!;
  expect(github.tokens.get(githubToken(server.ctx, team)!)).toBe('octo');
  const { dataDir } = server.ctx.config;
  const stored = readdirSync(dataDir, { withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name }) => readFileSync(join(dataDir, name), 'latin1'))
    .join('');
  expect([state, ...github.tokens.keys()].filter((secret) => stored.includes(secret))).toEqual([]);
});

test('without its credentials the server offers only the token way, and says what is half set', async () => {
  const { config } = server.ctx;
  const before = { ...config };
  Object.assign(config, { githubOauth: null, githubApp: null });
  const answers = [await status()];
  for (const path of Object.values(STARTS)) answers.push((await owner.call('POST', path, { orgId: team })).status);
  Object.assign(config, before);
  expect(answers).toMatchObject([{ oauthAvailable: false, appAvailable: false }, 409, 409]);

  expect(configWarnings({ NUVRA_SMTP_URL: 'smtp://user:secret@example.com' })).toEqual([
    'Without NUVRA_MAIL_FROM this server sends no e-mail.',
  ]);
  const mail = { NUVRA_SMTP_URL: 'user:secret@mail.example.com', NUVRA_MAIL_FROM: 'nuvra@example.com' };
  expect(configFromEnv(mail).mail).toBeNull();
  expect(configWarnings(mail)).toEqual([expect.stringMatching(/^NUVRA_SMTP_URL begins.*no e-mail\.$/)]);
});
