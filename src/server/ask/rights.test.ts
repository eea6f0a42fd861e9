import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startStubModel } from '../../../test/agent-tools';
import { type AskRoom, type AskWorld, startAskWorld } from '../testing/ask';
import { modelsAt } from '../testing/model';
import type { TestWindow } from '../testing/room';
import type { TestPerson } from '../testing/server';

const model = await startStubModel();
const numbersIn = (prompt: string) => [...prompt.matchAll(/^\[\d+\]/gm)].join(' ');

let world: AskWorld;
let rooms: Record<'team' | 'other' | 'secret' | 'second' | 'visited', AskRoom>;
let former: TestPerson;
let guestsWindow: TestWindow;
let formersThread: string;

// Each text holds the word that is asked for, and a mark by which it is known wherever it turns up.
const fact = (mark: string) => `Falcon is mark${mark}.`;
const marksIn = (text: string) => [...new Set(text.match(/(?<=mark)[A-Z]\w+/g))].sort().join(' ');

beforeAll(async () => {
  model.play(undefined, ({ prompt }) => `${marksIn(prompt).replace(/\w+/g, 'mark$&')} ${numbersIn(prompt)}`);
  world = await startAskWorld(modelsAt(model.url, 'anthropic'));
  const { server, owner, member, orgId, remember, openRoom } = world;
  await world.set({ maxSources: 18 });
  // So that each fact stands in one place only.
  server.ctx.db.exec('CREATE TRIGGER no_lessons BEFORE INSERT ON memory_lessons BEGIN SELECT RAISE(IGNORE); END');
  rooms = {
    team: await openRoom('Team'),
    other: await openRoom('Other'),
    secret: await openRoom('Secret', 'private'),
    second: await openRoom('Second', 'private'),
    visited: await openRoom('Visited'),
  };
  const { team, other, secret, second, visited } = rooms;
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  former = await server.person('Former');
  await former.call('POST', `/orgs/invites/${code}/join`);
  await secret.admit(former);
  guestsWindow = await visited.admit(await server.person('Guest'));

  await remember('Shared', fact('Shared'));
  await remember('Mine', fact('Personal'), { scope: 'user' });
  await remember('Theirs', fact('Members'), { scope: 'user' }, member);
  await remember('Proposed', fact('Proposed'), {}, member);
  await remember('Of a room', fact('SecretMemory'), { scope: 'room', scopeId: secret.id });
  await remember('Elsewhere', fact('Elsewhere'));
  server.ctx.db.prepare("UPDATE memories SET org_id = ? WHERE title = 'Elsewhere'").run(owner.personalId);
  await other.post(fact('Post'));
  await visited.post(fact('Visited'));
  await (await secret.begin(fact('SecretChat'))).end('Noted.');
  await (await second.begin(fact('Second'))).end('Noted.');
  await owner.call('POST', `/dms/${member.id}/messages`, { orgId, content: fact('Direct') });
  const { id: threadId } = await other.post(fact('Off'), { offRecord: true });
  await other.post(fact('OffReply'), { threadId });
  await (await other.begin(fact('OffTask'), { origin: 'space', threadId })).end(fact('OffAnswer'));
  await (await other.begin(fact('OffAsked'), { origin: 'space', offRecord: true })).end(fact('OffResult'));
  await other.post('Falcon stands beside them.');
  await owner.call('PUT', `/brain/${orgId}/rooms/${team.id}/auto-memory`, { policy: 'off' });
  await team.post(fact('Uncaptured'));
  await (await team.begin(fact('Unremembered'))).end(fact('UnrememberedReply'));
  await owner.call('PUT', `/brain/${orgId}/rooms/${team.id}/auto-memory`, { policy: 'auto' });

  await world.set({ includePrivateRooms: true });
  const before = await world.ask(former, 'Falcon?');
  expect(before.content).toContain('markSecretChat');
  formersThread = before.threadId;
  await owner.call('POST', `/rooms/${secret.id}/members/remove`, { userId: former.id });
});
afterAll(async () => {
  await world.server.close();
  model.stop();
});

// It names a time, so that recent runs are read too.
const QUESTION = 'What was falcon recently?';

function onScreen(person: () => TestPerson, threadId?: () => string) {
  return async () => {
    const { sources } = await world.ask(person(), QUESTION, { threadId: threadId?.() });
    // The sources are what the model was sent.
    expect(marksIn(JSON.stringify(sources))).toBe(marksIn(model.sideRequests.at(-1)!.prompt));
  };
}
const asOwner = onScreen(() => world.owner);
const PRIVATE = { includePrivateRooms: true };

test.each<[string, object, () => Promise<unknown>, string]>([
  ['the owner on the screen', {}, asOwner, 'Personal Post Shared Visited'],
  ['with private sessions on', PRIVATE, asOwner, 'Personal Post Second SecretChat SecretMemory Shared Visited'],
  ['with sessions off', { includeRooms: false }, asOwner, 'Personal Shared'],
  ['a member outside the private rooms', PRIVATE, onScreen(() => world.member), 'Members Post Shared Visited'],
  [
    'who has left one, in their old conversation',
    PRIVATE,
    onScreen(
      () => former,
      () => formersThread,
    ),
    'Post Shared Visited',
  ],
  ['in a team room', PRIVATE, () => rooms.team.askInChat(`/ask ${QUESTION}`), 'Post Shared Visited'],
  [
    'in a private room',
    {},
    () => rooms.secret.askInSpace(`@Ardix ${QUESTION}`),
    'Post SecretChat SecretMemory Shared Visited',
  ],
  [
    'in a room with sessions off',
    { includeRooms: false },
    () => rooms.other.askInChat(`/ask ${QUESTION}`),
    'Post Shared',
  ],
  ['beside a guest', PRIVATE, () => rooms.visited.askInChat(`/ask ${QUESTION}`), 'Visited'],
  ['the guest', PRIVATE, () => rooms.visited.askInSpace(`@Ardix ${QUESTION}`, {}, guestsWindow), 'Visited'],
  [
    'in a thread off the record',
    {},
    () =>
      rooms.other.askInSpace(`@Ardix ${QUESTION}`, {
        threadId: rooms.other.host.messages.find(({ space }) => space?.offRecord)!.id,
      }),
    'Post Shared Visited',
  ],
  [
    'in a thread under an agent’s answer off the record',
    {},
    () =>
      rooms.other.askInSpace(`@Ardix ${QUESTION}`, {
        threadId: rooms.other.host.messages.find(({ content }) => content === fact('OffResult'))!.id,
      }),
    'Post Shared Visited',
  ],
])('%s', async (_who, settings, ask, marks) => {
  await world.set({ includeRooms: true, includePrivateRooms: false, ...settings });
  const asked = model.sideRequests.length;
  await ask();
  expect(model.sideRequests).toHaveLength(asked + 1);
  expect(marksIn(JSON.stringify(model.sideRequests.at(-1)!.body))).toBe(marks);
});

test('what the settings keep out is counted, but only of the asker’s own private rooms', async () => {
  await world.set({ includeRooms: true, includePrivateRooms: false });
  const excluded = async (person: TestPerson) => (await world.ask(person, 'Falcon?')).receipt!.privateRoomsExcluded;
  expect(await excluded(world.owner)).toBeGreaterThanOrEqual(3);
  expect(await excluded(world.member)).toBe(0);
});

test('a room that somebody here was put out of stays out of the answers here', async () => {
  await rooms.second.admit(world.member);
  await rooms.other.admit(world.member);
  await world.owner.call('POST', `/rooms/${rooms.other.id}/members/remove`, { userId: world.member.id });
  await rooms.second.askInChat('/ask Falcon?');
  expect(marksIn(model.sideRequests.at(-1)!.prompt)).toBe('Second Shared Visited');
  // They have never joined this one, and may open it all the same.
  await rooms.team.askInSpace('@Ardix Falcon?');
  expect(marksIn(model.sideRequests.at(-1)!.prompt)).toBe('Shared Visited');
});

test('an old answer in a model’s words is gone once its asker may no longer read a source of it', async () => {
  const read = async () => (await former.call('GET', `${world.base}/threads/${formersThread}`)).body;
  const body = await read();
  expect(marksIn(JSON.stringify(body))).not.toMatch(/Secret/);
  expect(body.messages[1].content).toMatch(/^What this answer had/);
  // A model doesn't always cite what it tells.
  const uncited = "UPDATE ask_messages SET body = json_set(body, '$.citations', json('[]')) WHERE thread_id = ?";
  world.server.ctx.db.prepare(uncited).run(formersThread);
  expect((await read()).messages[1].content).toMatch(/^What this answer had/);
});

test('conversations, answers and rooms of others count as absent, and the log is for admins', async () => {
  const { owner, member, base } = world;
  const { id, threadId } = await world.ask(member, 'Falcon?');
  await expect(world.ask(owner, 'And?', { threadId })).rejects.toThrow(/^404/);
  await expect(world.ask(member, 'Falcon?', { roomId: rooms.secret.id })).rejects.toThrow(/^404/);
  const refused = [
    await owner.call('GET', `${base}/threads/${threadId}`),
    await owner.call('DELETE', `${base}/threads/${threadId}`),
    await owner.call('POST', `${base}/messages/${id}/feedback`, { rating: 'up' }),
    await member.call('GET', `${base}/audit`),
    await member.call('PATCH', `${base}/settings`, { enabled: false }),
  ];
  expect(refused.map(({ status }) => status)).toEqual([404, 404, 404, 403, 403]);
  const logged = async () =>
    (await owner.call('GET', `${base}/audit`)).body.rows.map(({ question }: { question: string }) => question);
  await vi.waitFor(async () => expect(await logged()).toContain('Asked off the record'));
  await rooms.secret.askInSpace('@Ardix who leaves in March?');
  expect(await logged()).toContain('Asked in a private session');
  expect(`${await logged()}`).not.toContain('March');
});

test('a correction is proposed to the workspace, unless the answer cites something personal', async () => {
  const { owner, base, orgId } = world;
  const correct = async (person: TestPerson, id: string, correction: string) =>
    (await person.call('POST', `${base}/messages/${id}/feedback`, { rating: 'correction', correction })).body;
  expect(await correct(owner, (await world.ask(owner, 'Falcon?')).id, 'No.')).toEqual({});

  const { id, threadId, sources } = await world.ask(former, 'Falcon?');
  const { memoryId } = await correct(former, id, 'It is a bird.');
  expect(await correct(former, id, 'It is a fast bird.')).toEqual({ memoryId });
  expect((await owner.call('GET', `/brain/${orgId}/memories/${memoryId}`)).body.memory).toMatchObject({
    status: 'proposed',
    kind: 'feedback',
    content: 'It is a fast bird.',
    evidenceRefs: [`memory:${sources.find(({ kind }) => kind === 'memory')!.id}`],
  });
  expect((await former.call('GET', `${base}/threads/${threadId}`)).body.messages[1].feedback).toBe('correction');
});
