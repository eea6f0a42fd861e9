/*
 * Builds one team room whose data carries the word Classified, then has an outsider and a viewer
 * emit the room's events at it. beforeAll fills the shared variables, including the event names
 * read off the server's side of the owner's socket. sendEverything fires the whole product of
 * events and argument lists, checks that the team's rows stayed the same, and gives back what was
 * heard and what reached the machine for the test to judge.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { EMPTY_GIT } from './testing/empty-git';
import { enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from './testing/room';
import { startTestServer, type TestPerson, type TestServer } from './testing/server';

// Sends every event that a room's socket listens for, so a new one is in it from its first line. No schema is at hand:
// each event gets every mix of the team's ids that might fit.

let server: TestServer;
let owner: TestPerson;
let machine: PlayedMachine;
let ownWindow: TestWindow;
let orgId: string;
let roomId: string;
let events: string[];
let argumentLists: unknown[][];

beforeAll(async () => {
  server = await startTestServer();
  owner = await server.person('Classified Owner');
  orgId = (await owner.call('POST', '/orgs', { name: 'Classified' })).body.org.id;
  roomId = (await owner.call('POST', '/rooms', { name: 'Classified', orgId, approvalMode: 'all' })).body.id;
  const snapshot = { ...EMPTY_GIT, diff: 'Classified' };
  machine = await playAgents(owner, 'laptop', { answers: { 'worker:workspace-git': () => ({ snapshot }) } });
  const agent = { ...NEW_AGENT, label: 'Classified', machineId: machine.id };
  const agentId: string = (await owner.call('POST', `/rooms/${roomId}/agents`, agent)).body.id;
  ownWindow = await enter(owner, roomId);
  // The names come from the handlers registered on the live socket, which has the same id on both
  // sides. Socket.IO's client refuses to emit disconnect, a reserved name.
  events = server.ctx.io.sockets.sockets
    .get(ownWindow.socket.id!)!
    .eventNames()
    .map(String)
    .filter((name) => !['error', 'disconnect', 'leave-room'].includes(name));

  ownWindow.socket.emit('flag-review', { note: 'Classified' });
  ownWindow.socket.emit('plove-message', agentId, 'Classified', null);
  // The message above leads to this prompt, whose gate holds the address and token for the tool
  // request below.
  const { gate } = await vi.waitUntil(() => machine.prompts[0]);
  const headers = { authorization: `Bearer ${gate!.token}`, 'content-type': 'application/json' };
  const body = JSON.stringify({ tool: 'Bash', input: { command: 'touch Classified' } });
  // fetch resolves once the headers are in, so setup goes on while the body is still open. Its
  // read is not awaited, and the catch keeps a cut connection from becoming an unhandled
  // rejection.
  const held = await fetch(gate!.url, { method: 'POST', headers, body });
  // It waits until the server ends.
  held.text().catch(() => {});
  const approval = await vi.waitUntil(() => ownWindow.approvals[0]);
  // A second entry is needed, as the first window's snapshot was taken before the ping was raised.
  const [ping] = (await enter(owner, roomId)).snapshot.openPings;

  const ids = [agentId, approval.id, ping!.id, owner.id, ownWindow.socket.id];
  const record = {
    roomId,
    agentId,
    machineId: machine.id,
    terminalId: 't1',
    cols: 80,
    rows: 24,
    data: 'ls',
    sinceTs: 0,
  };
  // Five ids in three shapes make 15 lists. With two messages in the window that gives 1 + 15 + 2
  // + 1 + 1 = 20 lists for each event.
  argumentLists = [
    [],
    ...ids.flatMap((id) => [[id], [id, 'Harmless'], [id, true]]),
    ...ownWindow.messages.map(({ id }) => [{ ...record, messageId: id }]),
    [{ ...record, agentId: undefined, cwd: '/' }],
    [1, [], {}],
  ];
});
afterAll(() => server.close());

/** What an intruder must leave as it is. */
function teamState() {
  // A table name can't be a bound parameter, so it goes into the text, and only from the fixed
  // list below.
  const rowsOf = (table: string) => server.ctx.db.prepare(`SELECT * FROM ${table} WHERE room_id = ?`).all(roomId);
  return {
    tables: ['seats', 'approvals', 'runs', 'room_members'].map(rowsOf),
    chat: server.ctx.db
      .prepare('SELECT body FROM messages WHERE room_id = ? AND agent_id IN (SELECT id FROM seats)')
      .all(roomId),
  };
}

/** Gives what the intruder has heard, and the names of what reached the team's machine. */
async function sendEverything(window: TestWindow) {
  const reached = new Set<string>();
  const note = (name: string) => reached.add(name);
  machine.socket.onAny(note);
  const logged = vi.spyOn(console, 'error');
  const before = teamState();
  for (const event of events) for (const args of argumentLists) window.socket.emit(event, ...args);
  // Each socket keeps its order, so these come last.
  window.socket.emit('load-chat-history', { agentId: 'last' });
  await vi.waitUntil(() => window.last<{ agentId?: string }>('chat-history-page')?.agentId === 'last');
  // This broadcast follows whatever was already sent to the machine. delete gives true once the
  // marker has arrived, so one call both ends the wait and takes the marker out of the result.
  server.ctx.io.of('/worker').emit('last');
  await vi.waitUntil(() => reached.delete('last'));
  // The machine is shared between tests, so a listener left on would go on recording.
  machine.socket.offAny(note);
  expect(teamState()).toEqual(before);
  expect(logged.mock.calls).toEqual([]);
  logged.mockRestore();
  return { heard: JSON.stringify(window.heard), reached: [...reached] };
}

test('without a sign-in no socket opens, and for an outsider none of the team’s', async () => {
  const outsider = await server.person('Outsider');
  // The main namespace "/" becomes an empty string, while "/worker" stays as it is.
  for (const namespace of server.ctx.io._nsps.keys()) {
    await expect(outsider.socketWith('wrong')({ roomId }, namespace.replace(/^\/$/, ''))).rejects.toThrow();
  }
  for (const query of [{ roomId }, { workspace: orgId }] as Record<string, string>[]) {
    const heard: unknown[] = [];
    // Listening and sending start in the callback, not after the await, so the events go out as
    // early as the socket allows.
    const socket = await outsider.socket(query, '', (early) => {
      early.onAny((...event) => heard.push(event));
      for (const event of events) for (const args of argumentLists) early.emit(event, ...args);
    });
    await vi.waitUntil(() => socket.disconnected);
    expect(JSON.stringify(heard)).not.toContain('Classified');
  }
});

test('from a room of their own, an outsider reaches nothing of the team by its ids', async () => {
  // An empty list of events would let these tests pass without sending anything.
  expect(events.length).toBeGreaterThan(25);
  const outsider = await server.person('Other');
  const own: string = (await outsider.call('POST', '/rooms', { name: 'Other' })).body.id;
  const { heard, reached } = await sendEverything(await enter(outsider, own));
  expect(heard).not.toContain('Classified');
  expect(reached).toEqual([]);
});

test('a viewer changes nothing of the agents’ work, and only reads on the machine', async () => {
  const viewer = await server.person('Viewer');
  const { code } = (await owner.call('POST', `/auth/${roomId}/invite`, { role: 'viewer' })).body;
  await viewer.call('POST', `/auth/invite/${code}/join`);
  const { reached } = await sendEverything(await enter(viewer, roomId));
  // A viewer may read the diff, so what they heard isn't checked, and the git request is the one
  // name let through.
  expect(reached.filter((name) => name !== 'worker:workspace-git')).toEqual([]);
});
