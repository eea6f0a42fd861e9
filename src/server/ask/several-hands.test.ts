/*
 * Checks answers about agents' work that draw on more than one contributor: a table shown beside
 * an agent's words, and a session in which two people started runs. Both tests use one room, and
 * the second counts the run of the first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentEvent } from '../../common/worker';
import { type AskRoom, type AskWorld, startAskWorld } from '../testing/ask';
import { toolClientOf } from '../testing/integrations';

let world: AskWorld;
let room: AskRoom;
beforeAll(async () => {
  world = await startAskWorld();
  room = await world.openRoom('Parcels');
});
afterAll(() => world.server.close());

const ask = async (question: string) => (await world.ask(world.owner, question)).content;

test('an answer has the figures that an agent has shown beside its words', async () => {
  const { run, end } = await room.begin('Count the lost parcels');
  const rows = [
    ['Monday', '41'],
    ['Tuesday', '12'],
  ];
  const spec = { root: 'lost', elements: { lost: { type: 'Table', props: { columns: ['Day', 'Parcels'], rows } } } };
  await (await toolClientOf(run, 'plove_room')).callTool({ name: 'plove_show_visual', arguments: { spec } });
  const call = (callId: string): AgentEvent => ({ kind: 'tool_start', callId, name: 'Bash', detail: 'ls' });
  const said = 'Most were lost while the depot was closed.';
  world.machine.say(run, { kind: 'thinking_delta', text: 'Why so many?' }, call('a'));
  world.machine.say(run, { kind: 'assistant_delta', text: said }, call('b'));
  // The final text repeats the sentence already sent as a delta and runs straight on into the
  // next, with no blank between.
  await end(`${said}The report on parcels is written.`);
  const answer = await ask('How many parcels were lost?');
  expect(answer).toContain(`> ${said} Day, Parcels; Monday, 41; Tuesday, 12;\n`);
  // The sentence reached the transcript in two ways, but its figures may be quoted only once.
  expect(answer.match(/Monday/g)).toHaveLength(1);
});

test('a list names everybody who had an agent work in a session', async () => {
  const window = await room.admit(world.member);
  // The member starts this run from their own window. With the first test's run that makes two, by
  // Member and Owner.
  await (await room.begin('Sort the parcels', undefined, window)).end('They are sorted.');
  expect(await ask('What was done today?')).toContain('(2 runs · Member and Owner · ');
});
