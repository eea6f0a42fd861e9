import { afterAll, beforeAll, expect, test } from 'vitest';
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
  await end('Most were lost while the depot was closed.');
  expect(await ask('How many parcels were lost?')).toContain(
    '> Most were lost while the depot was closed. Day, Parcels; Monday, 41; Tuesday, 12;\n',
  );
});

test('a list names everybody who had an agent work in a session', async () => {
  const window = await room.admit(world.member);
  await (await room.begin('Sort the parcels', undefined, window)).end('They are sorted.');
  expect(await ask('What was done today?')).toContain('(2 runs · Member and Owner · ');
});
