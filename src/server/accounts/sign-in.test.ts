import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { nextEvent, PASSWORD, startTestServer, type TestServer } from '../testing/server';
import { personById } from './people';

const STATE = '0123456789abcdef0123456789abcdef';
const DESKTOP = `/desktop-auth?state=${STATE}&scheme=nuvra`;

let server: TestServer;
beforeAll(async () => {
  server = await startTestServer({ config: { openSignUp: true } });
});
afterAll(() => server.close());

/** A browser without scripts: it keeps cookies, follows no redirect and says where its forms come from. */
function openBrowser(origin = server.url) {
  let cookie = '';
  async function go(path: string, fields?: Record<string, string>) {
    const response = await fetch(server.url + path, {
      method: fields ? 'POST' : 'GET',
      redirect: 'manual',
      headers: { cookie, ...(fields && origin && { origin }) },
      body: fields && new URLSearchParams(fields),
    });
    cookie = response.headers.get('set-cookie')?.split(';')[0] ?? cookie;
    const text = await response.text();
    const link = text.match(/href="(nuvra:[^"]*)"/)?.[1]?.replaceAll('&amp;', '&');
    return { status: response.status, location: response.headers.get('location'), text, link, response };
  }
  return {
    go,
    signIn: (email: string, next = DESKTOP, password = PASSWORD) => go('/sign-in', { email, password, next }),
  };
}

async function claim(code: string | null) {
  const response = await fetch(`${server.url}/api/auth/pairing/claim`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ code }),
  });
  return { status: response.status, body: await response.json() };
}

const codeOf = (link: string | undefined) => new URL(link!).searchParams.get('code');

test('a new person gets from the sign-in page into the app, with a workspace waiting', async () => {
  const browser = openBrowser();
  expect((await browser.go('/')).text).toContain('href="/sign-up"');
  expect((await browser.go(DESKTOP)).text).toContain('<h1>Create an account');
  const fields = { name: '<b>New</b>', email: ' New@Example.com ', password: PASSWORD, next: DESKTOP };
  const opened = await browser.go('/sign-up', fields);
  const link = new URL(opened.link!);
  expect([link.protocol, link.host, link.searchParams.get('state')]).toEqual(['nuvra:', 'auth', STATE]);
  // Without a script, the page itself leads on.
  expect(opened.text).toContain(`<meta http-equiv="refresh" content="0;url=nuvra://auth?code=`);

  expect((await browser.go('/')).text).not.toContain('href="/sign-up"');

  const { status, body } = await claim(codeOf(opened.link));
  expect(status).toBe(200);
  expect(body.user).toEqual({ id: expect.stringMatching(/^usr_/), email: 'new@example.com', name: '<b>New</b>' });
  const orgs = await fetch(`${server.url}/api/orgs`, { headers: { authorization: `Bearer ${body.token}` } });
  expect(await orgs.json()).toMatchObject({ orgs: [{ id: expect.stringMatching(/^pers_/), isPersonal: true }] });

  expect((await browser.go(DESKTOP)).text).toContain('Welcome back, &lt;b&gt;New&lt;/b&gt;');
  expect((await browser.go('/sign-up', fields)).text).toContain('has an account already');
});

test('opening the address signs nobody in: a person of this browser has to confirm', async () => {
  const person = await server.person('Confirming');
  const browser = openBrowser();
  await browser.signIn(person.email, '/profile');
  expect((await browser.go(DESKTOP)).text).not.toContain('nuvra://');
  const confirmed = await browser.go(DESKTOP, {});
  expect((await claim(codeOf(confirmed.link))).body.user.id).toBe(person.id);
});

test('a code works once, for a few minutes', async () => {
  const { email } = await server.person('Once');
  const browser = openBrowser();
  const code = codeOf((await browser.signIn(email)).link);
  expect((await claim(code)).status).toBe(200);
  const late = codeOf((await browser.signIn(email)).link);
  server.ctx.db.prepare('UPDATE one_time_codes SET expires_at = ?').run(Date.now() - 1);
  for (const dead of [code, late, 'invented', '']) {
    expect(await claim(dead)).toEqual({
      status: 400,
      body: { error: 'That sign-in link has expired. Try signing in again.' },
    });
  }
  expect((await claim(null)).status).toBe(400);
});

test.each([
  ['no state', '?scheme=nuvra'],
  ['a short state', '?state=0123&scheme=nuvra'],
  ['markup for a state', `?state=${encodeURIComponent('"><script>alert(1)</script>')}&scheme=nuvra`],
  ['a line after the state', `?state=${STATE}%0a&scheme=nuvra`],
  ['another scheme', `?state=${STATE}&scheme=https`],
  ['a script for a scheme', `?state=${STATE}&scheme=javascript`],
  ['no scheme', `?state=${STATE}`],
])('a sign-in link with %s is refused', async (_what, query) => {
  const { email } = await server.person(`Link ${Math.random()}`);
  const browser = openBrowser();
  const page = await browser.go(`/desktop-auth${query}`);
  expect(page.status).toBe(400);
  expect(page.text).not.toContain('<script');
  // Nor does it open the app when it comes as the place to go after the sign-in.
  expect((await browser.signIn(email, `/desktop-auth${query}`)).link).toBeUndefined();
});

test.each([
  'https://evil.example',
  '//evil.example',
  '/\\evil.example',
  '/\t/evil.example',
  '/.//evil.example',
  '/x/..//evil.example',
  'javascript:alert(1)',
  '',
])('the sign-in leads nowhere else: %j', async (next) => {
  const { email } = await server.person(`Next ${Math.random()}`);
  expect((await openBrowser().signIn(email, next)).location).toBe('/profile');
});

test('forms of other sites change nothing', async () => {
  const { email } = await server.person('Lured');
  for (const origin of ['https://evil.example', 'null', '']) {
    const foreign = await openBrowser(origin).signIn(email);
    expect([foreign.status, foreign.link, foreign.response.headers.get('set-cookie')]).toEqual([403, undefined, null]);
  }
  const cookie = (await openBrowser().signIn(email)).response.headers.get('set-cookie');
  expect(cookie).toMatch(/; HttpOnly; SameSite=Lax/);
});

test('guessing passwords ends soon, also for accounts that do not exist', async () => {
  const { email } = await server.person('Guessed');
  for (const name of [email, 'nobody@example.com']) {
    const browser = openBrowser();
    const answers = [];
    for (let tries = 0; tries < 11; tries++)
      answers.push((await browser.signIn(name, DESKTOP, `wrong ${tries}`)).status);
    expect(answers).toEqual([...Array(10).fill(400), 429]);
    expect((await browser.signIn(name)).link).toBeUndefined();
  }
});

test('behind a proxy people are told apart by the addresses that it names', async () => {
  const proxied = await startTestServer({ config: { webUrl: 'https://nuvra.example.com' } });
  const tries = async (client: string, count: number) => {
    const headers = { origin: 'https://nuvra.example.com', 'x-forwarded-for': `10.0.0.1, ${client}` };
    const body = new URLSearchParams({ email: 'nobody@example.com', password: 'wrong' });
    const send = () => fetch(`${proxied.url}/sign-in`, { method: 'POST', headers, body });
    return (await Promise.all(Array.from({ length: count }, send))).map(({ status }) => status);
  };
  expect(await tries('192.0.2.1', 11)).toContain(429);
  expect(await tries('192.0.2.2', 1)).toEqual([400]);
  await proxied.close();
});

test('signing out ends one sign-in with its connections and leaves the others alone', async () => {
  const here = await server.person('Two places');
  const link = (await openBrowser().signIn(here.email)).link;
  const elsewhere = { authorization: `Bearer ${(await claim(codeOf(link))).body.token}` };
  const socket = await here.socket({ notifications: '1' });
  const closed = nextEvent(socket, 'disconnect');

  expect((await here.call('POST', '/auth/logout')).status).toBe(204);
  expect(await closed).toBe('io server disconnect');
  expect((await here.call('GET', '/auth/me')).status).toBe(401);
  await expect(here.socket({ notifications: '1' })).rejects.toThrow('Sign in again.');
  expect((await fetch(`${server.url}/api/auth/me`, { headers: elsewhere })).status).toBe(200);
  // A 401 would wipe the person's offline chats, so a request that only lost its token gets none.
  expect((await fetch(`${server.url}/api/auth/me`)).status).toBe(400);
  expect((await fetch(`${server.url}/api/orgs`)).status).toBe(401);
});

test('a new password ends every sign-in that the old one gave', async () => {
  const person = await server.person('Changing');
  const browser = openBrowser();
  await browser.signIn(person.email, '/profile');
  const other = openBrowser();
  const unclaimed = codeOf((await other.signIn(person.email)).link);
  const wrong = await browser.go('/profile/password', { current: 'guess', password: 'battery staple' });
  expect(wrong.text).toContain('isn’t your current password');
  await browser.go('/profile/password', { current: PASSWORD, password: 'battery staple' });
  expect([(await person.call('GET', '/auth/me')).status, (await claim(unclaimed)).status]).toEqual([401, 400]);
  expect((await other.go('/profile')).text).toContain('Sign in to Nuvra');
  expect((await browser.go('/profile')).text).toContain(person.email);
  expect((await openBrowser().signIn(person.email)).link).toBeUndefined();
  expect((await openBrowser().signIn(person.email, DESKTOP, 'battery staple')).link).toBeDefined();
});

test('without mail, a forgotten password is replaced by a link that only whoever runs the server can read', async () => {
  const person = await server.person('Forgetful');
  const browser = openBrowser();
  expect((await browser.go('/sign-in')).text).toContain('href="/new-password"');
  const file = join(server.ctx.config.dataDir, 'new-password.txt');
  expect((await browser.go('/new-password', { email: person.email })).text).toContain(file);
  const [link] = /http:\S+/.exec(readFileSync(file, 'utf8'))!;
  await browser.go(new URL(link).pathname, { password: 'battery staple' });
  expect((await openBrowser().signIn(person.email, DESKTOP, 'battery staple')).link).toBeDefined();
  // The link went through no mailbox, so it shows nothing about the address.
  expect(personById(server.ctx.db, person.id)!.email_confirmed_at).toBeNull();
});
