/*
 * Asks one server, started once for the whole file, about notes and posts that come and go, and
 * looks for their text in the full answer. The tests run in order and share that world: what the
 * first one leaves readable, the second one finds. So the first takes each copy of the heating
 * text out of the member's reach again before it ends.
 */
import { afterAll, expect, test } from 'vitest';
import { startAskWorld } from '../testing/ask';

const { server, owner, member, orgId, ask, openRoom, remember } = await startAskWorld();
afterAll(() => server.close());

const QUESTION = 'why is it so cold in the office';
/**
 * The two share no words but "is" and "the", so a search by words alone has next to nothing to go
 * by.
 */
const TEXT = 'The heating is dead. The plumber comes on Thursday at 8.';
// It has one of the question's words, and says nothing of the rest.
await remember('Door', 'The office has a new door.');
const change = (id: string, how: string) => owner.call('POST', `/brain/${orgId}/memories/${id}/${how}`, {});

/** Whether it stands anywhere in what the person gets. */
const knows = async (person: typeof owner) => JSON.stringify(await ask(person, QUESTION)).includes(TEXT);

test('what means the same is found by those alone who may read it at that moment', async () => {
  await remember('Heating', TEXT, { scope: 'user' });
  expect([await knows(owner), await knows(member)]).toEqual([true, false]);

  // What a member notes waits as a proposal, and until it is accepted not even its writer gets it
  // in an answer.
  const proposal = await remember('Heating', TEXT, {}, member);
  expect(await knows(member)).toBe(false);
  await change(proposal, 'accept');
  expect(await knows(member)).toBe(true);
  await change(proposal, 'archive');
  expect(await knows(member)).toBe(false);

  const room = await openRoom('Support');
  await room.post(TEXT);
  expect(await knows(member)).toBe(true);
  await owner.call('PATCH', `/rooms/${room.id}/visibility`, { visibility: 'private' });
  expect(await knows(member)).toBe(false);
});

test('a text is found by what it means since it was changed', async () => {
  // Only the nearest of many are read again.
  const rooms = 'attic cellar kitchen hall garage garden workshop library studio stable barn yard shed porch'.split(
    ' ',
  );
  for (const name of rooms) await remember(name, `It is dark and dirty in the ${name}.`);
  const id = await remember('Canteen', 'Soup costs 4 euros on Fridays.');
  // This holds only because the first test archived the member's note and made the room private.
  expect(await knows(member)).toBe(false);
  // Title and text change under the same id. Were the note still placed by its soup text, the many
  // dark rooms could keep it from being read at all.
  await owner.call('PATCH', `/brain/${orgId}/memories/${id}`, { title: 'Heating', content: TEXT });
  expect(await knows(member)).toBe(true);
  const { receipt, sources } = await ask(member, QUESTION);
  expect(receipt!.tools).toContainEqual(expect.objectContaining({ name: 'search_memory', count: sources.length }));
});

test('words that other languages share with English mean nothing there', async () => {
  await remember('Clients', 'On a perdu le client de Lyon.');
  // "Dove" is an English word too, and "le" stands in the French note, yet neither may count as an
  // answer.
  for (const question of ['Dove sono le chiavi?', '¿Cuánto cuesta la licencia?']) {
    expect((await ask(member, question)).receipt!.outcome).toBe('empty');
  }
});
