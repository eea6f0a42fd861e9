import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { DAY_MS } from '../../common/durations';
import { type AskRoom, type AskWorld, startAskWorld } from '../testing/ask';

let world: AskWorld;
let room: AskRoom;

// Far from the midnight at which the count begins again.
vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2027, 4, 12, 12), shouldAdvanceTime: true });

beforeAll(async () => {
  world = await startAskWorld();
  room = await world.openRoom('Backend');
});
afterAll(() => world.server.close());

const stored = () =>
  ['ask_log', 'ask_threads', 'ask_messages', 'messages'].map((table) =>
    world.server.ctx.db.prepare(`SELECT count(*) FROM ${table}`).pluck().get(),
  );

async function expectRefused(question: string, sentence: string) {
  const before = stored();
  await expect(world.ask(world.owner, question)).rejects.toThrow(sentence);
  await expect(room.askInChat(`/ask ${question}`)).rejects.toThrow(sentence);
  await expect(room.askInSpace(`> Quoted\n\n@Ardix ${question}`)).rejects.toThrow(sentence);
  expect(stored()).toEqual(before);
}

test('a refused question stores nothing, wherever it is asked', async () => {
  await expectRefused(' ', 'Add a question for Ardix.');
  await expectRefused('x'.repeat(1001), 'at most 1000 characters');
  await world.set({ enabled: false });
  await expectRefused('Why?', 'Ardix is turned off for this workspace.');
  await world.set({ enabled: true });
});

test('the daily limit counts all three places, for each person, and two at once can’t pass it', async () => {
  const { owner, member, orgId } = world;
  await world.set({ dailyLimitOverride: 3 });
  await room.askInChat('/ask One?');
  await room.askInSpace('@Ardix Two?');
  const both = await Promise.allSettled([world.ask(owner, 'Three?'), world.ask(owner, 'Four?')]);
  expect(both.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
  await expectRefused('Five?', "You've reached today's limit of 3 questions.");
  await world.ask(member, 'Mine?');
  expect((await owner.call('GET', `${world.base}/settings`)).body).toMatchObject({ usedToday: 3, questionsToday: 4 });
  const { usage } = (await member.call('GET', `/orgs/${orgId}/entitlements`)).body;
  expect(usage).toMatchObject({ askQuestionsToday: 1, askQuestionsDailyCap: 3 });
  vi.setSystemTime(Date.now() + DAY_MS);
  await world.ask(owner, 'Five?');
});

test('the log outlives a conversation, for as long as the settings say', async () => {
  const { owner, base } = world;
  const logged = async () => (await owner.call('GET', `${base}/audit`)).body.rows;
  vi.setSystemTime(Date.now() + 8 * DAY_MS);
  await owner.call('DELETE', `${base}/threads/${(await world.ask(owner, 'Is password=hunter2 right?')).threadId}`);
  expect(await logged()).toHaveLength(6);
  await world.set({ retentionDays: 7 });
  expect(await logged()).toMatchObject([
    { question: 'Is password=[redacted] right?', userName: 'Owner', outcome: 'empty' },
  ]);
});

test('numbers out of bounds are refused by name, and the number of sources holds', async () => {
  for (const [patch, words] of [
    [{ maxSources: 0 }, '3 to 18'],
    [{ maxSources: 4.5 }, '3 to 18'],
    [{ retentionDays: 366 }, '7 to 365'],
    [{ dailyLimitOverride: 10_001 }, '1 to 10000'],
  ] as const) {
    expect(await world.set(patch)).toEqual({ status: 400, body: { error: expect.stringContaining(words) } });
  }
  const { body } = await world.set({ maxSources: 3, dailyLimitOverride: 0, provider: 'other', unknown: 1 });
  expect(body.settings).toMatchObject({
    maxSources: 3,
    retentionDays: 7,
    dailyLimitOverride: null,
    provider: 'anthropic',
  });
  for (const n of [1, 2, 3, 4]) await world.remember(`Queue ${n}`, `Queue number ${n} is idle.`);
  expect((await world.ask(world.owner, 'Which queue is idle?')).sources).toHaveLength(3);
});

test.each([
  // Its parts could be told apart in billions of ways.
  [
    'a question that is one long word',
    async () => {
      expect((await world.ask(world.owner, `${'4f3c2a1b'.repeat(25)}?`)).receipt?.outcome).toBe('empty');
    },
  ],
  // So could what it tells and what it asks.
  ['a post of commas and question marks', () => room.post(`The log${', is it'.repeat(500)}${'?'.repeat(8000)}x`)],
])('%s holds up nobody', async (_, play) => {
  const before = process.cpuUsage();
  await play();
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(5000);
});
