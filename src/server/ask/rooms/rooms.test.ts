/*
 * Runs a server with one shared room and checks two ways of answering there: questions put to
 * Ardix in a chat or a space, and posts that it judges by itself once the space has ambientVorn
 * on. The unasked part is read back through the decisions endpoint, where a judged post leaves its
 * reason. The tests build on one another and need their order: one switches ambientVorn on and it
 * stays on, the log grows from test to test, and the last one relies on six answers given just
 * before it.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { AmbientDecision } from '../../../common/ask';
import type { SpaceMeta } from '../../../common/chat';
import { HOUR_MS } from '../../../common/durations';
import { type AskRoom, type AskWorld, startAskWorld } from '../../testing/ask';
import type { TestWindow } from '../../testing/room';
import { hasReachedCap, logDecision } from './ambient-log';

let world: AskWorld;
let room: AskRoom;
let members: TestWindow;

beforeAll(async () => {
  world = await startAskWorld();
  room = await world.openRoom('Backend');
  members = await room.admit(world.member);
  // The sentences are asked for one by one: the first by its words, "Banks time out." through a
  // quote, and the third by a bare "why".
  await world.remember('Payouts', 'Payouts are retried three times. Banks time out. That is because of their batches.');
});
afterAll(() => world.server.close());

test('/ask and a quoted @Ardix are answered while the agent works, and it hears of neither', async () => {
  // The run stays open until end() below, so the questions in between arrive while the agent
  // works.
  const { run, end } = await room.begin('Work');
  const answer = await room.askInChat('/ask how often are payouts retried?');
  expect(answer).toMatchObject({
    role: 'system',
    agentId: room.agentId,
    space: { sources: [{ n: 1, title: 'Payouts' }] },
  });
  world.machine.say(run, { kind: 'tool_done', callId: '1', name: 'Bash', detail: 'Tests pass' });
  // The next questions should come after the tool's row in the transcript, so the test waits until
  // the host's window has it.
  await vi.waitUntil(() => room.host.messages.some(({ role }) => role === 'tool'));
  // "and why?" names no subject, so the answer can be found only with the help of the question
  // before it. This mention also uses another name than the next one.
  expect((await room.askInChat('@vorn, and why?')).content).toContain('because of their batches');
  // The quoted sentence is broken over two lines, and the words below it name nothing to search
  // for. The quote has to give the subject.
  expect((await room.askInChat('> Banks time\n> out?\n\n@Ardix is that so?')).content).toContain('Banks time out.');
  // The one prompt is the "Work" that began the run. A question passed on to the agent would make
  // it two.
  expect(world.machine.prompts).toHaveLength(1);
  await end('Done.');
  // Neither the questions nor the answers are sources now.
  expect((await world.ask(world.owner, 'payouts retried')).sources).toMatchObject([{ kind: 'memory' }]);
});

test('in a space the answer stands in the question’s thread, whose posts give it its subject', async () => {
  const { id: spaceId } = (await world.owner.call('POST', `/rooms/${room.id}/spaces`, { name: 'money' })).body.space;
  const { id: threadId } = await room.post('Payouts again', { spaceId });
  // "why?" finds its subject in the thread's first post, "Payouts again".
  const answer = await room.askInSpace('@Ardix why?', { spaceId, threadId }, members);
  expect(answer).toMatchObject({ content: expect.stringContaining('because'), space: { spaceId, threadId } });
  // The member asked, so this makes sure that the answer reaches the host's window as well.
  await vi.waitUntil(() => room.host.messages.some(({ id }) => id === answer.id));
  // Asked in the space itself, without a thread, the question takes its subject from the quote,
  // and its answer must not carry a threadId.
  const selection = await room.askInSpace('> Banks are slow\n\n@Ardix what do we know of this?', { spaceId });
  expect(selection.content).toContain('Banks time out.');
  expect(selection.space).not.toHaveProperty('threadId');
});

/**
 * Gives undefined when the call is refused, as the body then has no decisions; the last test
 * counts on that. The limit of 1000 is above the 500 that the log keeps, so the log and not the
 * query bounds the count.
 */
const decisions = async (person = world.owner): Promise<AmbientDecision[]> =>
  (await person.call('GET', `/rooms/${room.id}/spaces/ambient-decisions?limit=1000`)).body.decisions;

/**
 * Posts as the member and polls until the decision about that post is in the log, as judging goes
 * on after the post is stored.
 */
async function judged(text: string, space?: SpaceMeta): Promise<AmbientDecision> {
  const { id } = await room.post(text, space, members);
  // A decision on an off-the-record post holds no messages, so it can't be found by the post's id.
  // The empty list identifies it, which works while just one such post has been judged.
  const isIt = ({ messages }: AmbientDecision) => (space?.offRecord ? messages.length === 0 : messages[0]?.id === id);
  return vi.waitUntil(async () => (await decisions()).find(isIt), { interval: 5 }) as Promise<AmbientDecision>;
}

test('nothing is judged until the space wants it, or while Ardix is off', async () => {
  await room.post('How often are payouts retried?');
  await world.owner.call('PATCH', `/rooms/${room.id}/spaces/general`, { ambientVorn: true });
  await world.set({ enabled: false });
  await room.post('How often are payouts retried??');
  await world.set({ enabled: true });
  // A room's posts are judged in order, so once this decision is there, any for the two posts
  // before it would be there too. A count of one shows that neither was judged.
  await judged('Morning');
  expect(await decisions()).toHaveLength(1);
});

// A row holds the text, the expected reason and, where needed, the space data. The rows go into
// one conversation in this order, so a post has the earlier ones before it, and a new row can
// change what the later ones meet.
test.each<[string, string, SpaceMeta?]>([
  ['> Only a quote', 'empty'],
  ['Payouts retried?', 'trivial'],
  ['@Owner how often are payouts retried?', 'addressed'],
  ['@Ardix what about the kangaroos?', 'addressed'],
  ['How often are secret payouts retried?', 'off_record', { offRecord: true }],
  ['What a week for the coffee machine!', 'social'],
  ['See https://example.com/a?b for the slides', 'social'],
  ['Owner, how often are payouts retried?', 'aimed_at_person'],
  ['Can you tell how often payouts are retried?', 'aimed_at_person'],
  ['Should we have payouts retried more often?', 'planning'],
  ['Why is that broken?', 'too_vague'],
  ['Where is the office printer?', 'no_source'],
  ['Lunch is at noon in the kitchen.', 'social'],
  // Neither the question before, nor the post that stands beside both.
  ['So where is the office printer?', 'no_source'],
  ['Which banks take cheques?', 'below_threshold'],
  ['Who audits banks?', 'below_threshold'],
  ['What changed in the kangaroo module?', 'no_source'],
])('“%s” is logged as %s', async (text, reason, space) => {
  const decision = await judged(text, space);
  // Among the reasons in this table, no_source alone is logged with reply set, though nothing is
  // posted for it either.
  expect(decision).toMatchObject({ reason, posted: false, reply: reason === 'no_source', spaceId: 'general' });
  expect(room.host.messages.filter(({ space }) => space?.ambient)).toEqual([]);
  // "secret" stands just in the off-the-record row. The whole log is searched after each row, so a
  // later decision that carried the word along would show up as well.
  expect(JSON.stringify(await decisions())).not.toContain('secret');
});

test('the question that it answers unasked is no reply that it quotes', async () => {
  // A room of its own keeps this answer out of the first room's log and its count of answers.
  const farm = await world.openRoom('Farm');
  await world.owner.call('PATCH', `/rooms/${farm.id}/spaces/general`, { ambientVorn: true });
  const { id: threadId } = await farm.post('The llama costs 60 euros a day.');
  // The question is itself a post in the thread that is read for the answer. The quote must be the
  // owner's statement and not the question's own words, which are just as similar.
  await farm.post('What does the llama cost a day?', { threadId }, await farm.admit(world.member));
  const answer = await vi.waitUntil(() => farm.host.messages.find(({ space }) => space?.ambient));
  expect(answer.content).toMatch(/> The llama costs 60 euros a day\.\n>\n> — Owner/);
});

test('it steps in when it is sure, never answers itself, and six times an hour at most', async () => {
  await world.remember('Backups', 'Backups run at night.');
  // Taken before the posts, to show below that answers nobody asked for don't use up the member's
  // daily questions.
  const usedBefore = (await world.member.call('GET', `${world.base}/settings`)).body.questionsToday;
  // Seven texts that differ in their number of question marks, from one to seven: one more than
  // the cap of six.
  const texts = Array.from({ length: 7 }, (_, n) => `Do backups run at night${'?'.repeat(n + 1)}`);
  // Six posts go out without waiting for one another. Were they judged side by side, the count of
  // answers could be out of date when the seventh is judged.
  for (const text of texts.slice(0, -1)) members.socket.emit('space-message', text, {});
  expect((await judged(texts.at(-1)!)).reason).toBe('rate_limited');
  const answers = () => room.host.messages.filter(({ space }) => space?.ambient);
  await vi.waitUntil(() => answers().length === 6);
  // The six answers are posts too and get judged. This one queues behind them, so when its
  // decision is there, theirs are in the log.
  await judged('Thanks');
  expect(answers()[0]).toMatchObject({ senderName: 'Ardix', space: { sources: [{ title: 'Backups' }] } });
  const log = await decisions();
  expect(log.filter(({ posted }) => posted)).toMatchObject(
    Array(6).fill({ reason: 'team_fact', reply: true, noul: 1 }),
  );
  // Looks up the decision about each answer by the answer's own id. The reason "vorn" is what
  // keeps it from answering itself.
  expect(answers().map(({ id }) => log.find(({ messages }) => messages[0]?.id === id)?.reason)).toEqual(
    Array(6).fill('vorn'),
  );
  expect((await world.member.call('GET', `${world.base}/settings`)).body.questionsToday).toBeLessThanOrEqual(
    usedBefore,
  );
});

test('the log keeps 500 decisions without forgetting the caps, and is closed to viewers', async () => {
  const { db } = world.server.ctx;
  const post = room.host.messages.at(-1)!;
  // Writes 510 decisions straight to the log, in one transaction. With those of the earlier tests
  // that is well over 500.
  db.transaction(() => {
    for (let n = 0; n < 510; n++) logDecision(db, post, 'social');
  })();
  expect(await decisions()).toHaveLength(500);
  // The six posted answers are older than the 510 entries above, so a cap counted from the newest
  // 500 decisions would have lost them.
  expect(hasReachedCap(db, room.id)).toBe(true);
  // Moves all decisions back by an hour, which puts the six answers outside the cap's time without
  // waiting for it.
  db.prepare('UPDATE ambient_decisions SET created_at = created_at - ?').run(HOUR_MS);
  expect(hasReachedCap(db, room.id)).toBe(false);
  // The member stays a viewer from here on, so a test that needs them to post can't follow this
  // one.
  await world.owner.call('PATCH', `/rooms/${room.id}/members/${world.member.id}`, { role: 'viewer' });
  expect(await decisions(world.member)).toBeUndefined();
});
