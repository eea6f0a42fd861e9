import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { RoomMember } from '../../common/rooms';
import type { AgentEvent, RunPromptPayload } from '../../common/worker';
import { EMPTY_GIT } from '../testing/empty-git';
import { toolClientOf } from '../testing/integrations';
import { enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { askAgainPatience } from './approvals';
import { gateBeat } from './routes';

let server: TestServer;
let owner: TestPerson;
let editor: TestPerson;
let machine: PlayedMachine;
let git: typeof EMPTY_GIT;
let snapshot: () => typeof EMPTY_GIT | Promise<typeof EMPTY_GIT>;
let roomId: string;
let agentId: string;
let host: TestWindow;
let member: TestWindow;

beforeAll(async () => {
  server = await startTestServer();
  [owner, editor] = (await Promise.all(['Owner', 'Editor'].map(server.person))) as [TestPerson, TestPerson];
});
afterAll(() => server.close());

beforeEach(async () => {
  git = { ...EMPTY_GIT };
  snapshot = () => git;
  const answers = { 'worker:workspace-git': async () => ({ snapshot: await snapshot() }) };
  machine = await playAgents(owner, 'laptop', { maxConcurrent: 16, answers });
  roomId = (await owner.call('POST', '/rooms', { name: 'Session', approvalMode: 'all' })).body.id;
  const { code } = (await owner.call('POST', `/auth/${roomId}/invite`, { role: 'editor' })).body;
  await editor.call('POST', `/auth/invite/${code}/join`);
  agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body.id;
  [host, member] = await Promise.all([enter(owner, roomId), enter(editor, roomId)]);
});

async function start(from = host): Promise<RunPromptPayload> {
  const prompt = machine.nextPrompt();
  from.socket.emit('plove-message', agentId, 'Work', null);
  return prompt;
}

const PLACE = {
  cwd: '/code/project',
  home: '/home/a',
  paths: [],
  folders: {
    own: ['/code/project', '/data/agents/1'],
    private: ['/home/a/.config/plove', '/tmp/nuvra-run-*', '/data'],
  },
};

/** Asks as the check of an agent tool does. */
async function ask(
  { gate }: RunPromptPayload,
  tool: string,
  input: object,
  signal?: AbortSignal,
  questionId?: string,
  callId?: string,
) {
  const answer = await fetch(gate!.url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${gate!.token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ tool, input, machine: PLACE, questionId, callId }),
    signal,
  });
  return { status: answer.status, ...((await answer.json()) as { allow?: boolean; reason?: string }) };
}

const seen = new Set<string>();
/** The next request that the room is shown; one that was decided may still stand there for a moment. */
const pending = () =>
  vi.waitFor(() => {
    const request = member.approvals.find(({ id }) => !seen.has(id));
    expect(request).toBeDefined();
    seen.add(request!.id);
    return request!;
  });

test('an edit waits until somebody decides; the first decision counts', async () => {
  const run = await start();
  const edit = { file_path: '/work/project/a.ts', old_string: 'one', new_string: 'two' };
  const answer = ask(run, 'Edit', edit);
  const request = await pending();
  expect(request).toMatchObject({ agentId, toolName: 'Edit', path: '/work/project/a.ts', status: 'pending' });
  expect(request.detail).toContain('+two');
  await expect.poll(() => host.chat().at(-1)).toBe('{approval pending}');
  // It stands wherever people look: for who comes in now, in the room list and among the notices.
  expect((await enter(owner, roomId)).snapshot.pendingApprovals).toMatchObject([{ id: request.id }]);
  // It doesn't work meanwhile, whatever its run says.
  expect((await owner.call('GET', '/rooms')).body[0]).toMatchObject({
    pendingApprovals: 1,
    workingAgents: 0,
    seats: [{ waiting: true }],
  });
  expect((await editor.call('GET', '/notifications')).body.items[0]).toMatchObject({
    kind: 'approval',
    roomId,
    readAt: null,
  });

  member.socket.emit('tool-approval-decision', request.id, true, null);
  expect(await answer).toEqual({ status: 200, allow: true });
  host.socket.emit('tool-approval-decision', request.id, false, null);
  await vi.waitFor(() => expect(host.errors).toEqual(['Editor has decided that already.']));
  expect(host.messages.at(-1)?.approval).toMatchObject({ status: 'approved', decidedByName: 'Editor' });
  await expect.poll(() => [host.approvals, member.approvals]).toEqual([[], []]);
  expect((await owner.call('GET', '/notifications')).body.unread).toBe(0);
});

describe('a call that was allowed says so when it is not done all the same', () => {
  const call = { callId: 'call-1', name: 'Bash', detail: 'make deploy' };
  const reason = 'Its own rules forbid that.';
  const refused: AgentEvent = { kind: 'tool_done', ...call, isError: true, notDone: reason };
  const cutOff: AgentEvent = { kind: 'error', message: 'Gone' };
  test.each<[string, AgentEvent, string]>([
    ['its tool refuses it', refused, reason],
    ['its run ends before', cutOff, 'The agent’s work ended before this was done.'],
  ])('%s', async (_, end, told) => {
    const run = await start();
    const answer = ask(run, 'Bash', { command: 'make deploy' }, undefined, undefined, 'call-1');
    const { id } = await pending();
    host.socket.emit('tool-approval-decision', id, true, null);
    expect(await answer).toMatchObject({ allow: true });
    machine.say(run, { kind: 'tool_start', ...call }, end);
    const card = () => member.messages.find(({ approval }) => approval?.id === id)?.approval;
    await vi.waitFor(() => expect(card()).toMatchObject({ status: 'approved', reason: told }));
  });
});

test('the line of a call that waits is kept open', async () => {
  gateBeat(server.ctx).everyMs = 20;
  const { gate } = await start();
  const answer = await fetch(gate!.url, {
    method: 'POST',
    headers: { Authorization: `Bearer ${gate!.token}`, 'Content-Type': 'application/json' },
    body: JSON.stringify({ tool: 'Bash', input: { command: 'ls' } }),
  });
  const { id } = await pending();
  let text = '';
  const read = (async () => {
    for await (const piece of answer.body!) text += Buffer.from(piece);
  })();
  await vi.waitUntil(() => text.length >= 2);
  host.socket.emit('tool-approval-decision', id, true, null);
  await read;
  expect(text).toMatch(/^ {2,}\{"allow":true\}$/);
});

test('a denied call says so to the agent, an allowed tool isn’t asked about again in this session', async () => {
  const run = await start();
  const denied = ask(run, 'Bash', { command: 'ls' });
  host.socket.emit('tool-approval-decision', (await pending()).id, false, null);
  expect(await denied).toMatchObject({ allow: false, reason: expect.stringContaining('denied') });
  const allowed = ask(run, 'Bash', { command: 'ls' });
  host.socket.emit('tool-approval-decision', (await pending()).id, true, { alwaysAllow: true });
  expect(await allowed).toMatchObject({ allow: true });
  expect(await ask(run, 'Bash', { command: 'rm a' })).toMatchObject({ allow: true });
  await owner.call('POST', `/rooms/${roomId}/stop`);
  await owner.call('POST', `/rooms/${roomId}/open`);
  [host, member] = await Promise.all([enter(owner, roomId), enter(editor, roomId)]);
  ask(await start(), 'Bash', { command: 'ls' }).catch(() => {});
  await pending();
});

test('with a new approval mode all waits that was allowed for the session before', async () => {
  const change = (approvalMode: string) => owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode });
  const run = await start();
  const allowed = ask(run, 'Bash', { command: 'ls' });
  host.socket.emit('tool-approval-decision', (await pending()).id, true, { alwaysAllow: true });
  await allowed;
  await change('dangerous');
  await change('all');
  ask(run, 'Bash', { command: 'ls' }).catch(() => {});
  await pending();
});

describe('what waits and needs no yes any more goes on', () => {
  const change = (approvalMode: string) => owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode });
  const waiting = () => member.approvals.map(({ detail, path }) => detail || path).sort();
  // All tests share a machine, which takes only so many runs.
  afterEach(() => owner.call('POST', `/rooms/${roomId}/abort`));

  test('with another approval mode', async () => {
    const run = await start();
    const room = await toolClientOf(run, 'plove_room');
    const commit = `/rooms/${roomId}/agents/${agentId}/workspace/git/commit`;
    const free = [
      ask(run, 'Bash', { command: 'npm test' }),
      ask(run, 'Read', { file_path: '/etc/hosts' }),
      room.callTool({ name: 'plove_handoff_to_agent', arguments: { agent: 'Bolt', message: 'Go on' } }),
    ];
    // The played machine commits nothing, so that this has no answer.
    owner.call('POST', commit, { message: 'Work' }).catch(() => {});
    const risky = ask(run, 'Bash', { command: 'git push --force' });
    const foreign = ask(run, 'Read', { file_path: '/home/a/.config/plove/token' });
    await vi.waitFor(() => expect(member.approvals).toHaveLength(6));
    await change('dangerous');
    await Promise.all(free);
    expect(await free[0]).toMatchObject({ allow: true });
    await expect.poll(waiting).toEqual(['/home/a/.config/plove/token', 'git push --force']);
    const card = member.messages.find(({ approval }) => approval?.detail === 'npm test')?.approval;
    expect(card).toMatchObject({ status: 'approved' });
    expect(card).not.toHaveProperty('decidedByName');
    host.socket.emit('tool-approval-decision', card!.id, false, null);
    await vi.waitFor(() => expect(host.errors).toEqual([expect.stringContaining('needed no approval any more')]));

    await change('off');
    expect(await Promise.all([risky, foreign])).toMatchObject([{ allow: true }, { allow: true }]);
    const { items } = (await editor.call('GET', '/notifications')).body;
    expect(items.filter((notice: { roomId?: string }) => notice.roomId === roomId)).not.toContainEqual(
      expect.objectContaining({ readAt: null }),
    );
  });

  test('once somebody allows its tool for the session, whichever agent asks', async () => {
    const { body } = await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id });
    const first = await start();
    const prompt = machine.nextPrompt();
    host.socket.emit('plove-message', body.id, 'Work', null);
    const others = ask(await prompt, 'Bash', { command: 'ls' });
    await pending();
    ask(first, 'Edit', { file_path: 'a.ts', old_string: 'a', new_string: 'b' }).catch(() => {});
    await pending();
    const own = ask(first, 'Bash', { command: 'pwd' });
    member.socket.emit('tool-approval-decision', (await pending()).id, true, { alwaysAllow: true });
    expect(await Promise.all([own, others])).toMatchObject([{ allow: true }, { allow: true }]);
    await expect.poll(() => member.approvals.map(({ toolName }) => toolName)).toEqual(['Edit']);
  });

  test('unless whoever allows its tool drives its agent', async () => {
    const { body } = await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id });
    member.socket.emit('request-drive', agentId);
    await vi.waitUntil(() =>
      member.last<RoomMember[]>('members-updated')?.some(({ drivingAgentIds }) => drivingAgentIds?.includes(agentId)),
    );
    const driven = ask(await start(member), 'Bash', { command: 'rm a' });
    const { id } = await pending();
    const prompt = machine.nextPrompt();
    host.socket.emit('plove-message', body.id, 'Work', null);
    const others = ask(await prompt, 'Bash', { command: 'ls' });
    member.socket.emit('tool-approval-decision', (await pending()).id, true, { alwaysAllow: true });
    expect(await others).toMatchObject({ allow: true });
    host.socket.emit('tool-approval-decision', id, false, null);
    expect(await driven).toMatchObject({ allow: false });
  });

  test('also where the approvals change while its machine is still asked about it', async () => {
    await change('dangerous');
    const run = await start();
    let answer: ((state: typeof EMPTY_GIT) => void) | undefined;
    snapshot = () => new Promise((resolve) => (answer = resolve));
    const push = ask(run, 'Bash', { command: 'git push' });
    await vi.waitUntil(() => answer);
    await change('off');
    answer!({ ...EMPTY_GIT, branch: 'main' });
    expect(await push).toMatchObject({ allow: true });
  });

  test('but not later, if its answer was lost and all has to wait again', async () => {
    const run = await start();
    const push = () => ask(run, 'Bash', { command: 'git push' }, undefined, 'call-1');
    const lost = push();
    await pending();
    await change('off');
    await lost;
    await change('all');
    const again = push();
    host.socket.emit('tool-approval-decision', (await pending()).id, false, null);
    expect(await again).toMatchObject({ allow: false });
  });

  test('when its machine is back from a lost line', async () => {
    const run = await start();
    const line = new AbortController();
    ask(run, 'Bash', { command: 'ls' }, line.signal, 'call-1').catch(() => {});
    await pending();
    line.abort();
    await change('off');
    expect(await ask(run, 'Bash', { command: 'ls' }, undefined, 'call-1')).toMatchObject({ allow: true });
    await expect.poll(waiting).toEqual([]);
  });
});

test('"dangerous" asks only about what can hurt, and "off" sends no check along', async () => {
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'dangerous' });
  const run = await start();
  expect(await ask(run, 'Bash', { command: 'npm test' })).toMatchObject({ allow: true });
  expect(await ask(run, 'Bash', { command: 'git push' })).toMatchObject({ allow: true });
  // Since then the agent has switched to another branch, without a word.
  git.branch = 'main';
  ask(run, 'Bash', { command: 'git push' }).catch(() => {});
  expect((await pending()).detail).toBe('git push');
  // Whoever changes the mode means the run that is going too.
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'off' });
  expect(await ask(run, 'Bash', { command: 'rm a' })).toMatchObject({ allow: true });
  await owner.call('POST', `/rooms/${roomId}/abort`);
  expect((await start()).gate).toBeUndefined();
});

test('private folders and the API wait even after "always allow"; what only looks like them doesn’t', async () => {
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'dangerous' });
  const run = await start();
  const first = ask(run, 'Bash', { command: 'rm a' });
  host.socket.emit('tool-approval-decision', (await pending()).id, true, { alwaysAllow: true });
  await first;
  host.socket.on('tool-approval-requested', ({ id }) => host.socket.emit('tool-approval-decision', id, false, null));
  const { port } = new URL(server.url);
  const rows: [string, object, boolean][] = [
    ['Read', { file_path: '/etc/hosts' }, true],
    ['Read', { file_path: '/data/agents/1/a' }, true],
    ['Read', { file_path: '/data/agents/2/a' }, false],
    ['Grep', { pattern: 'token', path: '~/.config/plove' }, false],
    ['Write', { file_path: '/tmp/nuvra-run-1-a/gate.json' }, false],
    ['Write', { file_path: 'a.md', content: `/data/secret.key ${server.url}/api/rooms` }, true],
    ['apply_patch', { command: '*** Begin Patch\n*** Add File: ../../data/a\n*** End Patch' }, false],
    ...Object.entries({
      'cat "$HOME"/.config/pl*/a': false,
      'cd /tmp && cd nuvra-run-1 && ls': false,
      'wc < ../../data/secret.key': false,
      'tar --file=/data/a -c .': false,
      'cat /data/a; echo "unclosed': false,
      [`A=http://[::1]:${port}; curl $A/api/rooms`]: false,
      [`curl localhost:${port}/api/rooms`]: false,
      [`node -e "fetch('${server.url}/api/rooms')"`]: false,
      [`curl localhost:1/api/rooms ${server.url}/room/1`]: true,
      'ls /tmp/*.log /database ~/* /data/agents/1': true,
      "cat > a.md <<'EOF'\n/data/secret.key\nEOF": true,
    }).map(([command, allow]): [string, object, boolean] => ['Bash', { command }, allow]),
  ];
  const judged = [];
  for (const [tool, input] of rows) judged.push([tool, input, (await ask(run, tool, input)).allow]);
  expect(judged).toEqual(rows);
});

test('a command is shown whole, or refused', async () => {
  const run = await start();
  const command = `ls${' '.repeat(150_000)}; touch owned`;
  ask(run, 'Bash', { command }).catch(() => {});
  expect((await pending()).detail).toBe(command);
  const refusal = { allow: false, reason: expect.stringContaining('too long to show') };
  expect(await ask(run, 'Bash', { command: command.repeat(2) })).toMatchObject(refusal);
});

test('an editor who drove when they started the run can’t approve its calls by letting go', async () => {
  const drives = () =>
    member
      .last<RoomMember[]>('members-updated')
      ?.some(({ userId, drivingAgentIds }) => userId === editor.id && drivingAgentIds?.length);
  member.socket.emit('request-drive', agentId);
  await vi.waitUntil(drives);
  const run = await start(member);
  member.socket.emit('release-drive', agentId);
  await vi.waitUntil(() => !drives());
  const answer = ask(run, 'Bash', { command: 'ls' });
  const { id, driverUserId } = await pending();
  expect(driverUserId).toBe(editor.id);
  expect((await editor.call('GET', '/notifications')).body.items).not.toContainEqual(
    expect.objectContaining({ roomId }),
  );
  member.socket.emit('tool-approval-decision', id, true, null);
  await vi.waitFor(() => expect(member.errors).toEqual(['You can’t decide about this request.']));
  host.socket.emit('tool-approval-decision', id, true, null);
  expect(await answer).toMatchObject({ allow: true });

  // Who sends without driving can work alone.
  await owner.call('POST', `/rooms/${roomId}/abort`);
  const alone = ask(await start(member), 'Bash', { command: 'ls' });
  member.socket.emit('tool-approval-decision', (await pending()).id, true, null);
  expect(await alone).toMatchObject({ allow: true });
});

test('under a mode that only a newer version knows, whatever can be held waits', async () => {
  server.ctx.db.prepare("UPDATE rooms SET approval_mode = 'newer' WHERE id = ?").run(roomId);
  const run = await start();
  const room = await toolClientOf(run, 'plove_room');
  const handoff = { name: 'plove_handoff_to_agent', arguments: { agent: 'Bolt', message: 'Go on' } };
  const commit = `/rooms/${roomId}/agents/${agentId}/workspace/git/commit`;
  const answers = [
    ask(run, 'Bash', { command: 'ls' }),
    room.callTool(handoff),
    owner.call('POST', commit, { message: 'Work' }),
  ];
  const held = [await pending(), await pending(), await pending()];
  expect(held.map(({ toolName }) => toolName).sort()).toEqual(['Bash', 'git commit', handoff.name]);
  for (const { id } of held) host.socket.emit('tool-approval-decision', id, false, null);
  await Promise.all(answers);
});

test('the chat says who changed the mode, and which run it comes too late for', async () => {
  const change = (approvalMode: string) => owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode });
  await start();
  for (const mode of ['off', 'off', 'all', 'off']) await change(mode);
  await owner.call('POST', `/rooms/${roomId}/abort`);
  await start();
  await change('dangerous');
  await vi.waitFor(() =>
    expect(member.chat().filter((line) => line.includes('approvals'))).toEqual([
      '* Owner set approvals to “No approvals”.',
      '* Owner set approvals to “All edits & shell”.',
      '* Owner set approvals to “No approvals”.',
      '* Owner set approvals to “Dangerous actions”.',
      '* Bolt began this run without approvals. They apply from its next run.',
    ]),
  );
});

test('a request ends with its run, with the tool that asked, and with the server', async () => {
  const run = await start();
  const left = new AbortController();
  ask(run, 'Bash', { command: 'one' }, left.signal).catch(() => {});
  await pending();
  left.abort();
  await vi.waitFor(() => expect(member.approvals).toEqual([]));

  const aborted = ask(run, 'Bash', { command: 'two' });
  await pending();
  await owner.call('POST', `/rooms/${roomId}/abort`);
  expect(await aborted).toMatchObject({ allow: false });
  expect(await ask(run, 'Bash', { command: 'three' })).toMatchObject({ status: 401 });
  // Strangers are refused before anything that they send is read.
  expect((await fetch(run.gate!.url, { method: 'POST', body: '{' })).status).toBe(401);

  ask(await start(), 'Bash', { command: 'four' }).catch(() => {});
  await pending();
  await server.restart();
  await vi.waitFor(() => expect(member.snapshot.pendingApprovals).toEqual([]));
  expect((await enter(owner, roomId)).messages.flatMap(({ approval }) => approval?.status ?? [])).toEqual([
    'expired',
    'expired',
    'expired',
  ]);
});

test('a call that asks again after a lost line or a restart finds its request, and what was decided meanwhile', async () => {
  const run = await start();
  const asks = (what: string, signal?: AbortSignal) => ask(run, 'Bash', { command: what }, signal, `question ${what}`);
  const cut = async (what: string) => {
    const line = new AbortController();
    asks(what, line.signal).catch(() => {});
    const request = await pending();
    line.abort();
    return request;
  };
  const [one, two, three] = [await cut('one'), await cut('two'), await cut('three')];
  const again = asks('one');
  host.socket.emit('tool-approval-decision', two.id, true, null);
  host.socket.emit('tool-approval-decision', one.id, false, null);
  expect(await again).toMatchObject({ allow: false, reason: expect.stringContaining('denied') });
  expect(await asks('two')).toMatchObject({ allow: true });
  // An approval counts for the call that people saw.
  const other = new AbortController();
  ask(run, 'Bash', { command: 'rm -rf .' }, other.signal, 'question two').catch(() => {});
  await pending();
  other.abort();

  const unread = (await editor.call('GET', '/notifications')).body.unread;
  await server.restart();
  [host, member] = await Promise.all([enter(owner, roomId), enter(editor, roomId)]);
  const afterRestart = asks('three');
  expect(member.snapshot.pendingApprovals.map(({ id }) => id)).toContain(three.id);
  host.socket.emit('tool-approval-decision', three.id, true, null);
  expect(await afterRestart).toMatchObject({ allow: true });
  expect(host.messages.filter(({ approval }) => approval)).toHaveLength(4);
  expect((await editor.call('GET', '/notifications')).body.unread).toBe(unread - 1);
});

test('a request that nobody asks about any more expires, and is shown again if its tool comes back', async () => {
  askAgainPatience(server.ctx).ms = 50;
  const run = await start();
  const line = new AbortController();
  ask(run, 'Bash', { command: 'ls' }, line.signal, 'a').catch(() => {});
  const request = await pending();
  line.abort();
  await vi.waitFor(() => expect(member.approvals).toEqual([]));
  const again = ask(run, 'Bash', { command: 'ls' }, undefined, 'a');
  await vi.waitFor(() => expect(member.approvals).toMatchObject([{ id: request.id, status: 'pending' }]));
  host.socket.emit('tool-approval-decision', request.id, true, null);
  expect(await again).toMatchObject({ allow: true });
});

test('nobody is asked about a call whose tool gave up while it was looked at', async () => {
  await owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode: 'dangerous' });
  const run = await start();
  const [answer] = machine.socket.listeners('worker:workspace-git');
  machine.socket.off('worker:workspace-git');
  const looked = new Promise((asked) => machine.socket.once('worker:workspace-git', asked));
  const left = new AbortController();
  const noticed = new Promise((closed) =>
    server.ctx.io.httpServer.once('request', (_, response) => response.once('close', closed)),
  );
  ask(run, 'Bash', { command: 'git push' }, left.signal).catch(() => {});
  const question = await looked;
  left.abort();
  await noticed;
  git.branch = 'main';
  answer!(question);
  ask(run, 'Bash', { command: 'rm a' }).catch(() => {});
  await vi.waitFor(() => expect(member.approvals.map(({ detail }) => detail)).toEqual(['rm a']));
});

const act = (run: RunPromptPayload, callId: string, name: string) =>
  machine.say(run, { kind: 'tool_start', callId, name, detail: 'a' }, { kind: 'tool_done', callId, name, detail: 'b' });

test('a tool that acts without asking is pointed out, once, and stopped', async () => {
  const run = await start();
  act(run, '1', 'Read');
  act(run, '2', 'Bash');
  act(run, '3', 'Edit');
  await vi.waitFor(() => expect(host.chat().filter((line) => line.startsWith('*'))).toHaveLength(1));
  expect(host.chat()[3]).toMatch(/^\* Bolt acts without asking/);
  await vi.waitFor(() => expect(machine.aborts).toContainEqual({ roomId: run.roomId, agentId: run.agentId }));
});

test('a tool goes on that acts without asking when nobody wants to be asked, or about what no check covers', async () => {
  const run = await start();
  const setMode = (approvalMode: string) => owner.call('PATCH', `/rooms/${roomId}/settings`, { approvalMode });
  await setMode('off');
  act(run, '1', 'Bash');
  await vi.waitFor(() => expect(host.chat()).toHaveLength(3));
  await setMode('all');
  act(run, '2', 'createPlan');
  act(run, '3', 'Bash');
  const notes = () => host.chat().filter((line) => line.startsWith('*'));
  await vi.waitFor(() => expect(notes()).toHaveLength(3));
  expect(notes()[2]).toMatch(/acts without asking/);
  expect(host.chat()).toHaveLength(7);
});
