import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { type StubMail, startStubMail } from '../../../test/stub-mail';
import { personByEmail } from '../accounts/people';
import { PASSWORD, startTestServer, type TestPerson, type TestServer } from '../testing/server';

let mail: StubMail;
let server: TestServer;
let owner: TestPerson;
let team: string;
beforeAll(async () => {
  mail = await startStubMail();
  server = await startTestServer({ config: { mail, openSignUp: true } });
  owner = await server.person('Owner');
  team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
});
afterAll(async () => {
  await server.close();
  mail.stop();
});

const mailTo = async (address: string) => new URL(await mail.linkTo(address)).pathname;

const post = (path: string, fields: Record<string, string>, cookie = '') =>
  fetch(server.url + path, {
    method: 'POST',
    redirect: 'manual',
    headers: { origin: server.url, cookie },
    body: new URLSearchParams(fields),
  });
const cookieOf = (response: Response) => response.headers.get('set-cookie')!.split(';')[0]!;
const orgNames = async (who: TestPerson) =>
  (await who.call('GET', '/orgs')).body.orgs.map(({ name }: { name: string }) => name);

test('a confirmed address opens the workspaces of its domain, an unconfirmed one none', async () => {
  await owner.call('PATCH', `/orgs/${team}`, { name: 'Team', allowedDomains: ['company.example'] });
  const form = { name: 'Colleague', email: 'colleague@company.example', password: PASSWORD };
  const cookie = cookieOf(await post('/sign-up', form));
  const impostor = cookieOf(await post('/sign-up', { ...form, email: 'impostor@other.example' }));
  const path = await mailTo(form.email);

  const members = async () => (await owner.call('GET', `/orgs/${team}/members`)).body.members.length;
  // Mail scanners open links, and another account can't use this one.
  await fetch(server.url + path);
  await fetch(server.url + path, { headers: { cookie } });
  expect((await post(path, {}, impostor)).status).toBe(400);
  expect(await members()).toBe(1);
  expect((await post(path, {}, cookie)).status).toBe(303);
  expect(await members()).toBe(2);
});

test('on a closed server an address of an allowed domain gets its account only by the mailed link', async () => {
  server.ctx.config.openSignUp = false;
  onTestFinished(() => void Object.assign(server.ctx.config, { openSignUp: true }));
  const email = 'newcomer@company.example';
  const form = { name: 'Newcomer', password: PASSWORD };
  expect((await post('/sign-up', { ...form, email })).status).toBe(403);
  expect((await post('/sign-up/mail', { email: 'stranger@other.example' })).status).toBe(403);
  expect((await post('/sign-up/mail', { email })).status).toBe(200);
  const path = await mailTo(email);
  expect(await (await fetch(server.url + path)).text()).toContain(email);
  expect(personByEmail(server.ctx.db, email)).toBeUndefined();

  expect((await post(path, { ...form, email: 'boss@company.example' })).status).toBe(303);
  expect((await post(path, form)).status).toBe(400);
  expect((await owner.call('GET', `/orgs/${team}/members`)).body.members.at(-1).email).toBe(email);
});

test('joining by domain: whoever was removed stays out', async () => {
  const late = await server.person('Late');
  const { db } = server.ctx;
  const join = () => late.call('POST', `/orgs/${team}/join-by-domain`);
  db.prepare("UPDATE people SET email = 'late@company.example' WHERE id = ?").run(late.id);
  expect((await join()).status).toBe(403);
  db.prepare('UPDATE people SET email_confirmed_at = 1 WHERE id = ?').run(late.id);
  expect((await late.call('GET', '/orgs/joinable')).body.orgs).toMatchObject([{ id: team, role: 'member' }]);
  expect((await join()).body.org.role).toBe('member');
  await owner.call('DELETE', `/orgs/${team}/members/${late.id}`);
  expect((await late.call('GET', '/orgs/joinable')).body.orgs).toEqual([]);
  expect((await join()).status).toBe(403);
});

test('a mailed invite works once, and each address is judged alone', async () => {
  const emails = ['guest@example.com', 'gone@example.com', 'nonsense', owner.email];
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const { body } = await owner.call('POST', `/orgs/${team}/invites/email`, { emails, role: 'member' });
  expect(body.sent).toEqual(['guest@example.com']);
  expect(new Set(body.failed.map(({ email }: { email: string }) => email))).toEqual(new Set(emails.slice(1)));
  // The undelivered one is taken back.
  expect((await owner.call('GET', `/orgs/${team}/invites`)).body.invites).toMatchObject([
    { email: 'guest@example.com' },
  ]);

  const path = await mailTo('guest@example.com');
  const [guest, friend] = [await server.person('Guest'), await server.person('Friend')];
  const signIn = async (who: TestPerson) => cookieOf(await post('/sign-in', { email: who.email, password: PASSWORD }));
  expect(await (await fetch(server.url + path)).text()).toContain('Join Team');
  expect(await (await post(path, {}, await signIn(guest))).text()).toContain('Welcome to Team');
  expect((await post(path, {}, await signIn(friend))).status).toBe(403);
  expect(await (await fetch(server.url + path)).text()).not.toContain('Create an account');
  expect((await post(path, {}, await signIn(guest))).status).toBe(200);
  expect([await orgNames(guest), await orgNames(friend)]).toEqual([['Personal', 'Team'], ['Personal']]);
});

test('an invite whose mail was taken without an answer still lets its reader in, and one person however often it is sent', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const emails = ['silent@example.com'];
  for (const _ of [1, 2]) {
    const { body } = await owner.call('POST', `/orgs/${team}/invites/email`, { emails, role: 'member' });
    expect(body).toMatchObject({ sent: [], failed: [{ error: expect.stringMatching(/may have arrived$/) }] });
  }
  error.mockRestore();
  const path = await mailTo('silent@example.com');
  expect(await (await fetch(server.url + path)).text()).toContain('Join Team');
  const reader = await server.person('Reader');
  await reader.call('POST', `/orgs/invites/${path.split('/').at(-1)}/join`);
  expect(await orgNames(reader)).toEqual(['Personal', 'Team']);
  const { invites } = (await owner.call('GET', `/orgs/${team}/invites`)).body;
  expect(invites.filter(({ email }: { email: string }) => email === emails[0])).toEqual([]);
});

test('nobody sends the world mail by inviting it', async () => {
  const spammer = await server.person('Spammer');
  const roomId = (await spammer.call('POST', '/rooms', { name: 'Buy now' })).body.id;
  const send = async (round: number) => {
    const emails = Array.from({ length: 50 }, (_, index) => `${round}-${index}@example.com`);
    return (await spammer.call('POST', `/auth/${roomId}/invite/email`, { emails })).body.sent.length;
  };
  expect(await Promise.all([1, 2, 3, 4].map(send))).toEqual([50, 50, 50, 50]);
  expect(await send(5)).toBe(0);
  expect((await spammer.call('GET', `/auth/${roomId}/invites`)).body.invites).toHaveLength(200);
});

test('a forgotten password is replaced by mail, once, and old sign-ins end', async () => {
  const person = await server.person('Forgetful');
  expect((await post('/new-password', { email: 'nobody@example.com' })).status).toBe(200);
  await post('/new-password', { email: person.email });
  const path = await mailTo(person.email);
  expect((await post(path, { password: 'short' })).status).toBe(400);
  expect(await (await post(path, { password: 'battery staple' })).text()).toContain('Your password is changed.');
  expect((await post(path, { password: 'stolen later' })).status).toBe(400);
  expect((await person.call('GET', '/auth/me')).status).toBe(401);
  expect((await post('/sign-in', { email: person.email, password: 'battery staple' })).status).toBe(303);
});

test('whoever asks for a confirmation hears when the mail can’t be sent', async () => {
  const person = await server.person('Gone Address');
  const cookie = cookieOf(await post('/sign-in', { email: person.email, password: PASSWORD }));
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const answer = await post('/profile/confirm-email', {}, cookie);
  expect(answer.status).toBe(400);
  expect(await answer.text()).toContain('The mail couldn’t be sent.');
});
