import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { RoomPerson } from '../../common/api/rooms';
import { createPerson } from '../accounts/people';
import { insertRow } from '../core/insert-row';
import { enter, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { joinRoom } from './people';

/** A team of seven, and somebody from outside whom they invite to a session. */
const TEAM = ['Host', 'Ann', 'Ben', 'Cleo', 'Dan', 'Eve', 'Finn'] as const;
let server: TestServer;
let people: Record<(typeof TEAM)[number] | 'Guest', TestPerson>;
let team: string;
let roomId: string;
let host: TestWindow;

const joinTeam = async (person: TestPerson) => {
  const { code } = (await people.Host.call('POST', `/orgs/${team}/invites`, {})).body.invite;
  await person.call('POST', `/orgs/invites/${code}/join`);
};

beforeAll(async () => {
  server = await startTestServer();
  const entries = [...TEAM, 'Guest'].map(async (name) => [name, await server.person(name)]);
  people = Object.fromEntries(await Promise.all(entries));
});
afterAll(() => server.close());
beforeEach(async () => {
  team = (await people.Host.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  for (const name of TEAM.slice(1)) await joinTeam(people[name]);
  roomId = (await people.Host.call('POST', '/rooms', { name: 'Session', orgId: team })).body.id;
  host = await enter(people.Host, roomId);
});

const inviteGuest = async (role: string) => {
  const { code } = (await people.Host.call('POST', `/auth/${roomId}/invite`, { role })).body;
  await people.Guest.call('POST', `/auth/invite/${code}/join`);
};

/** Whom this room has told of something since the last time. */
function toldOf(kind: string): string {
  const { db } = server.ctx;
  const names = db
    .prepare<string[], string>(
      'SELECT name FROM notices n JOIN people p ON p.id = n.person_id WHERE room_id = ? AND kind = ? ORDER BY name',
    )
    .pluck()
    .all(roomId, kind);
  db.prepare('DELETE FROM notices WHERE room_id = ?').run(roomId);
  return names.join(' ');
}

const everybody = () => Object.values(people).map(({ id }) => id);

async function mentionAll(from: TestWindow): Promise<string> {
  const text = `Look ${from.chat().length}`;
  from.socket.emit('space-message', text, { space: { mentionUserIds: everybody() } });
  await vi.waitFor(() => expect(from.chat().some((line) => line.endsWith(text))).toBe(true));
  return toldOf('message');
}

/** Without names everyone is asked. A refusal is the answer. */
async function ask(from: TestWindow, ...names: (keyof typeof people)[]): Promise<string> {
  const { length } = from.heard;
  from.socket.emit('flag-review', { targetUserIds: names.map((name) => people[name].id) });
  const heard = () => from.heard.slice(length).find(([event]) => event === 'review-flagged' || event === 'error');
  const [event, sentence] = await vi.waitUntil(heard);
  return event === 'error' ? `${sentence}` : toldOf('review');
}

async function listed(person: TestPerson, query = ''): Promise<string> {
  const { body } = await person.call<{ people: RoomPerson[] }>('GET', `/rooms/${roomId}/people${query}`);
  const names = body.people.map(({ name, email }) => (email ? name : `${name}!`));
  return names.sort().join(' ');
}

test('a colleague is reached in a session that they have never opened, until they may not open it any more', async () => {
  expect([await mentionAll(host), await ask(host), await ask(host, 'Finn'), await listed(people.Host)]).toEqual([
    'Ann Ben Cleo Dan Eve Finn',
    'Ann Ben Cleo Dan Eve Finn',
    'Finn',
    'Ann Ben Cleo Dan Eve Finn Host',
  ]);

  const [cleo, dan] = await Promise.all([enter(people.Cleo, roomId), enter(people.Dan, roomId)]);
  // Who leaves by themselves may come back, who was removed may not.
  dan.socket.emit('leave-room');
  await vi.waitFor(() => expect(dan.kicked).toBe(null));
  await people.Host.call('POST', `/rooms/${roomId}/members/remove`, { userId: people.Cleo.id });
  await vi.waitFor(() => expect(cleo.kicked).toBeTruthy());
  await people.Host.call('DELETE', `/orgs/${team}/members/${people.Eve.id}`);
  const left = 'Ann Ben Dan Finn';
  expect([await mentionAll(host), await ask(host), await listed(people.Host)]).toEqual([left, left, `${left} Host`]);
  expect(await ask(host, 'Cleo')).toBe('Only people of this session can be asked.');

  await people.Host.call('PATCH', `/rooms/${roomId}/visibility`, { visibility: 'private' });
  expect([await mentionAll(host), await listed(people.Host)]).toEqual(['', 'Host']);
  expect(await ask(host, 'Ann')).toBe('Only people of this session can be asked.');
  await ask(host);
  await vi.waitFor(() => expect(host.errors.at(-1)).toContain('nobody was notified'));
});

test('a guest is reached like the others, and learns of nobody who hasn’t been in the session', async () => {
  await inviteGuest('editor');
  const guest = await enter(people.Guest, roomId);
  await enter(people.Ann, roomId);
  expect([await mentionAll(host), await ask(host, 'Guest')]).toEqual(['Ann Ben Cleo Dan Eve Finn Guest', 'Guest']);
  // Without the addresses of the workspace's members.
  expect(await listed(people.Guest)).toBe('Ann! Guest! Host!');
  expect(await listed(people.Guest, `?ids=${everybody()}`)).toBe('Ann! Guest! Host!');
  expect(await listed(people.Host)).toBe('Ann Ben Cleo Dan Eve Finn Guest! Host');
  expect([await mentionAll(guest), await ask(guest), await ask(guest, 'Ann')]).toEqual(['Ann Host', 'Ann Host', 'Ann']);
  expect(await ask(guest, 'Ben')).toBe('Only people of this session can be asked.');
  // Earlier apps ask for nobody so.
  expect(await listed(people.Host, '?ids=')).toBe('');
});

test('an open session hears when somebody else may open it, or may not any more', async () => {
  const times = () => host.heard.filter(([event]) => event === 'colleagues-updated').length;
  const steps: (() => Promise<unknown>)[] = [
    () => joinTeam(people.Guest),
    () => people.Guest.call('PATCH', '/auth/profile', { name: 'Gus' }),
    () => people.Host.call('DELETE', `/orgs/${team}/members/${people.Guest.id}`),
    () => people.Host.call('PATCH', `/rooms/${roomId}/visibility`, { visibility: 'private' }),
  ];
  for (const step of steps) {
    const before = times();
    await step();
    await vi.waitFor(() => expect(times()).toBeGreaterThan(before));
  }
});

test('in a workspace of 300 everyone is whoever has been in the session; who asks is told when that is nobody', async () => {
  const { db } = server.ctx;
  const colleagues = Array.from({ length: 300 }, (_, n) => {
    const { id } = createPerson(db, { email: `${n}@example.com`, name: `Colleague ${n}`, password: '' })!;
    insertRow(db, 'members', { org_id: team, person_id: id, role: 'member', joined_at: n });
    return id;
  });
  await ask(host);
  await vi.waitFor(() => expect(host.errors).toEqual([expect.stringContaining('nobody was notified')]));
  joinRoom(server.ctx, colleagues[7]!, roomId);
  expect([await ask(host), await ask(host, 'Finn')]).toEqual(['Colleague 7', 'Finn']);
  expect((await listed(people.Ann)).match(/Colleague/g)).toHaveLength(300);
});
