import { afterAll, afterEach, expect, test, vi } from 'vitest';
import { SUPERMEMORY_KEY, startStubSupermemory } from '../../../test/stub-supermemory';
import { type MemoryTeam, memoryTeam, REPO } from '../testing/memory';
import { startTestServer } from '../testing/server';
import { supermemoryPatience } from './supermemory';

const stub = await startStubSupermemory();
const server = await startTestServer({ config: { supermemoryApi: stub.url } });
const patience = supermemoryPatience(server.ctx);
let team: MemoryTeam;

async function connect(pollMs: number, before?: () => Promise<unknown>, options?: { isPersonal: boolean }) {
  Object.assign(patience, { pollMs, announceMs: 20, searchMs: 60_000, callMs: 60_000 });
  team = await memoryTeam(server, options);
  await before?.();
  return (await team.brain(team.owner, 'PUT', '/key', { apiKey: SUPERMEMORY_KEY })).body;
}

afterEach(async () => {
  await team.brain(team.owner, 'DELETE', '/key');
  expect(stub.violations).toEqual([]);
});
afterAll(async () => {
  await server.close();
  stub.stop();
});

const mirrored = () =>
  [...stub.documents.values()].flatMap(({ tag, content }) => (tag.includes(team.orgId) ? content : [])).sort();
const untilMirrored = (...contents: string[]) => vi.waitFor(() => expect(mirrored()).toEqual(contents));
const read = async (id: string) => (await team.brain(team.owner, 'GET', `/memories/${id}`)).body.memory;

test('with a key that works, what the team shares is mirrored, edited and removed there, and nothing private', async () => {
  const { settings } = await connect(20, async () => {
    const refused = await team.brain(team.owner, 'PUT', '/key', { apiKey: 'sm_wrong' });
    expect(refused).toEqual({ status: 400, body: { error: 'Supermemory refused that key.' } });
    await team.write('Early');
    await team.write('Personal', { scope: 'user' });
  });
  expect(settings).toMatchObject({ keySource: 'org', keyHint: '…cdef' });
  const [open, closed] = [await team.room(), await team.room('private')];
  await team.write('Closed', closed.scope);
  await team.write('Proposed', {}, team.member);
  await team.write('Open', open.scope);
  const { id } = await team.write('Long', { scope: 'repo', repoUrl: `https://github.com/team/${'long'.repeat(30)}` });
  await untilMirrored('Early\n\nEarly', 'Long\n\nLong', 'Open\n\nOpen');

  await team.brain(team.owner, 'PATCH', `/memories/${id}`, { content: 'Edited' });
  await team.owner.call('PATCH', `/rooms/${open.id}/visibility`, { visibility: 'private' });
  await untilMirrored('Early\n\nEarly', 'Long\n\nEdited');
  await team.set({ archivePolicy: 'delete' });
  await team.brain(team.owner, 'POST', `/memories/${id}/archive`);
  await untilMirrored('Early\n\nEarly');
  expect(JSON.stringify(stub.requests)).not.toMatch(/Personal|Closed|Proposed/);
});

test('in a personal workspace an agent’s facts reach the repository’s other sessions, and never Supermemory', async () => {
  await connect(20, undefined, { isPersonal: true });
  const room = await team.room('private');
  const run = await room.ask('Move the gateway to port 8080');
  const fact = { title: 'Builds are cached', content: 'For a day.', kind: 'discovery', scope: 'repo' };
  expect(await run.call('plove_save_memory', fact)).toMatch(/^Saved as mem_\w+\.$/);
  await run.finish('The gateway listens on port 8080 now.');
  await team.learned();
  const ofRepo = async () => (await team.list(`repo=${REPO}&repoScope=1`)).map(({ title }) => title);
  expect((await ofRepo()).sort()).toEqual(['Builds are cached', 'Move the gateway to port 8080']);
  await team.write('Own', { scope: 'repo', repoUrl: REPO });
  await untilMirrored('Own\n\nOwn');
  expect(JSON.stringify(stub.requests)).not.toMatch(/cached|gateway/);
});

test('the queue outlasts refusals and a lost answer without appending, and gives up on a document that keeps failing', async () => {
  await connect(20);
  stub.troubles['POST /document'] = [429, 503, 409, 'cut'];
  const { id } = await team.write('Once');
  await vi.waitUntil(async () => {
    const document = stub.documents.get(id);
    if (document) document.status = 'failed';
    return (await read(id)).ingestStatus === 'done';
  });
  expect(mirrored()).toEqual(['Once\n\nOnce']);
  expect(
    stub.requests.filter(({ route, body }) => route === 'PATCH /document/id' && body.includes('Once')),
  ).toHaveLength(3);
});

test('the webhook has the waiting documents asked for at once, and open lists hear that they are done', async () => {
  await connect(600_000);
  const room = await team.room();
  const { id } = await team.write('Waiting');
  const waits = server.ctx.db.prepare('SELECT 1 FROM memory_mirror WHERE id = ? AND due_at > ?');
  await vi.waitUntil(() => waits.get(id, Date.now()));
  expect((await read(id)).ingestStatus).toBe('queued');
  stub.documents.get(id)!.status = 'done';
  const { socket } = await room.window();
  const heard = new Promise<void>((resolve) => socket.once('memory-updated', resolve));
  const { webhookUrl, settings } = (await team.brain(team.owner, 'GET', '/settings')).body;
  const post = async (url: string) => (await fetch(url, { method: 'POST', body: 'any form' })).status;
  expect([await post(`${webhookUrl}x`), await post(webhookUrl)]).toEqual([404, 204]);
  await heard;
  expect((await read(id)).ingestStatus).toBe('done');
  expect((await team.brain(team.owner, 'GET', '/settings')).body.settings.epoch).toBe(settings.epoch + 1);
});

test('its hits join ours as far as they count, and a search that hangs stops no run', async () => {
  await connect(600_000);
  const [open, closed] = [await team.room(), await team.room('private')];
  await team.write('Payouts are retried');
  const [meant, archived, personal] = [
    await team.write('Transfers get another try'),
    await team.write('No: archived'),
    await team.write('No: personal', { scope: 'user' }, team.member),
  ];
  await team.brain(team.owner, 'POST', `/memories/${archived.id}/archive`);
  stub.results.set(`plove:org:${team.orgId}:shared`, [
    { id: 'a', similarity: 0.9, included: { document: { id: meant.id, metadata: { memoryId: meant.id } } } },
    ...[archived, personal].map(({ id }) => ({ id, similarity: 0.8, memory: 'No: copy', metadata: { memoryId: id } })),
    { id: 'drive', similarity: 0.7, chunk: 'From a drive' },
  ]);
  const ask = () => open.promptFor('Fix payout retries, password=sesame');
  const prompt = await ask();
  expect(prompt).toMatch(/Payouts are retried[\s\S]*Transfers get another try/);
  expect(prompt).not.toMatch(/No:|From a drive/);
  await team.set({ connectorsEnabled: true });
  const given = await open.ask('Fix payout retries');
  expect(given.prompt).toContain('From a drive');
  await given.finish('Fine.', [{ kind: 'session', sessionId: 's' }]);
  expect(await ask()).not.toContain('no longer holds');

  await closed.promptFor('Plan the merger');
  await open.promptFor('Plan the merger', team.owner, { space: { origin: 'space', offRecord: true } });
  expect(JSON.stringify(stub.requests)).not.toMatch(/merger|sesame|:user:/);

  patience.searchMs = 50;
  stub.troubles['POST /search'] = ['hang', 'hang', 'hang'];
  // The first session's agent knows it by now.
  expect(await (await team.room()).promptFor('Fix payout retries')).toContain('Payouts are retried');
});
