import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ActiveRun, AgentEvent } from '../../common/worker';
import { enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { deleteWorkspace } from '../workspaces/leave';
import { liveRuns } from './live-run';
import { runPatience } from './watch-runs';

const DONE: AgentEvent = { kind: 'done', result: '' };
const reply = (text: string): AgentEvent => ({ kind: 'assistant_delta', text });

let server: TestServer;
let owner: TestPerson;
let machine: PlayedMachine;
let window: TestWindow;
let roomId: string;
let agentId: string;

beforeEach(async () => {
  server = await startTestServer();
  owner = await server.person('Owner');
  machine = await playAgents(owner, 'laptop');
  roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
  agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body.id;
  window = await enter(owner, roomId);
});
afterEach(() => {
  vi.restoreAllMocks();
  return server.close();
});

async function instruct(text: string) {
  const prompt = machine.nextPrompt();
  window.socket.emit('plove-message', agentId, text, null);
  return prompt;
}

const comeBack = async (activeRuns: ActiveRun[]) => {
  machine = await playAgents(owner, 'laptop', { activeRuns });
};

test('a machine that loses its connection goes on where it was', async () => {
  const run = await instruct('Work');
  machine.say(run, reply('One'));
  machine.socket.io.engine.close();
  await comeBack([{ roomId, agentId }]);
  machine.say(run, reply('One two'), DONE);
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'One two']));
  expect(machine.aborts).toEqual([]);
});

test('a workspace that is deleted while its agent writes takes no other agent’s text along', async () => {
  const team = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const teamRoom = (await owner.call('POST', '/rooms', { orgId: team, name: 'Session' })).body.id;
  const seat = { ...NEW_AGENT, machineId: machine.id };
  const teamAgent = (await owner.call('POST', `/rooms/${teamRoom}/agents`, seat)).body.id;
  const kept = await instruct('Work');
  const prompt = machine.nextPrompt();
  (await enter(owner, teamRoom)).socket.emit('plove-message', teamAgent, 'Work', null);
  const gone = await prompt;
  const { ctx } = server;
  const errors = vi.spyOn(console, 'error');
  let text = '';
  await vi.waitFor(() => {
    text += 'More. ';
    for (const run of [kept, gone]) machine.say(run, reply(text));
    const runs = [...liveRuns(ctx).values()];
    expect(runs.map(({ batch }) => batch !== undefined)).toEqual([true, true]);
    // Both texts fall due in the same turn of the loop as the end of the workspace, just before it.
    setTimeout(deleteWorkspace, 100, ctx, team);
    const until = performance.now() + 200;
    while (performance.now() < until);
  });
  machine.say(kept, reply('All of it'), DONE);
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'All of it']));
  expect(errors).not.toHaveBeenCalled();
});

test('a machine that closes its socket itself has killed its runs, and they end at once', async () => {
  const run = await instruct('Work');
  machine.say(run, reply('Half'));
  await vi.waitFor(() => expect(window.chat()).toHaveLength(2));
  machine.socket.disconnect();
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^error/));
  expect(window.chat().slice(1)).toEqual(['Half', 'error! Nuvra on laptop was quit or paused while the agent worked.']);
});

test('an agent goes on when its machine wakes up, and its status says so meanwhile', async () => {
  runPatience(server.ctx).quietMs = 100;
  const run = await instruct('Work');
  machine.say(run, reply('Half'));
  await vi.waitFor(() => expect(window.chat()).toHaveLength(2));
  machine.socket.io.engine.close();
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^running: laptop is offline/));
  await comeBack([{ roomId, agentId }]);
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('running'));
  machine.say(run, reply('Half a sentence'), DONE);
  await vi.waitFor(() => expect(window.chat().at(-1)).toBe('Half a sentence'));
});

test('a machine that stays away ends its runs, and is told to stop when it comes back', async () => {
  runPatience(server.ctx).awayMs = 200;
  const run = await instruct('Work');
  machine.say(run, reply('Half'));
  await vi.waitFor(() => expect(window.chat()).toHaveLength(2));
  machine.socket.io.engine.close();
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^error: laptop went offline/));
  expect(window.chat()).toEqual(['Owner: Work', 'Half', 'error! laptop went offline while the agent worked.']);
  await comeBack([{ roomId, agentId }]);
  await vi.waitFor(() => expect(machine.aborts).toEqual([{ roomId, agentId }]));
  machine.say(run, reply('Half a sentence'), DONE);
  machine.say(await instruct('Again'), DONE);
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
  expect(window.chat()).toHaveLength(4);
});

test('a run that nobody knows any more is stopped, also where its agent’s last one went well', async () => {
  machine.say(await instruct('Work'), DONE);
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));
  machine.socket.io.engine.close();
  // As after the end of its workspace, whose history stays for a while.
  await comeBack([{ roomId, agentId, runId: 'run_gone' }]);
  await vi.waitFor(() => expect(machine.aborts).toMatchObject([{ roomId, agentId }]));
});

test('a run that its machine doesn’t know any more ends after its last words', async () => {
  const run = await instruct('Work');
  machine.socket.io.engine.close();
  await comeBack([]);
  machine.say(run, reply('The end'), DONE);
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'The end']));
  await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'));

  runPatience(server.ctx).missingMs = 300;
  await instruct('Again');
  machine.socket.io.engine.close();
  await comeBack([]);
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^error: Nuvra on laptop was restarted/));
});

test('what a dead connection has swallowed is sent again, unless the worker was started anew', async () => {
  runPatience(server.ctx).missingMs = 300;
  machine = await playAgents(owner, 'laptop', { startId: 'first' });
  await instruct('Work');
  machine.socket.io.engine.close();
  machine = await playAgents(owner, 'laptop', { startId: 'first' });
  machine.say(await vi.waitUntil(() => machine.prompts[0]), reply('Done'), DONE);
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'Done']));

  await instruct('Again');
  machine.socket.io.engine.close();
  machine = await playAgents(owner, 'laptop', { startId: 'second' });
  await vi.waitFor(() => expect(window.statuses[agentId]).toMatch(/^error: Nuvra on laptop was restarted/));
  expect(machine.prompts).toEqual([]);
});

test('a restart of the server changes nothing for a run that is going', async () => {
  const run = await instruct('Work');
  machine.say(run, reply('One. '), { kind: 'tool_start', callId: '1', name: 'Bash', detail: 'ls' }, reply('One. Two'));
  await vi.waitFor(() => expect(window.chat()).toHaveLength(4));
  await server.restart();
  await comeBack([{ roomId, agentId }]);
  machine.say(
    run,
    { kind: 'tool_done', callId: '1', name: 'Bash', detail: 'a.txt' },
    reply('One. Two three'),
    { kind: 'tool_start', callId: '2', name: 'Read', detail: 'a.txt' },
    reply('One. Two three. Four'),
    DONE,
  );
  const chat = ['Owner: Work', 'One. ', '[Bash] $ ls\n\na.txt', 'Two three', '[Read] a.txt', '. Four'];
  await vi.waitFor(() => expect(window.chat()).toEqual(chat));
  const { body } = await owner.call('GET', `/rooms/${roomId}/export`);
  expect(body.messages.map(({ content }: { content: string }) => content)).toHaveLength(chat.length);
  expect(window.statuses[agentId]).toBe('idle');
});

test('a run that was still being prepared when the server went down begins once', async () => {
  const slow = await playAgents(owner, 'slow', {
    // An answer that reaches nobody.
    answers: { 'worker:workspace-dir': () => ({ requestId: 'lost' }) },
  });
  const seat = { ...NEW_AGENT, label: 'Sage', machineId: slow.id, seedContext: true };
  const sage = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
  window.socket.emit('plove-message', sage, 'Work', null);
  await vi.waitFor(() => expect(window.statuses[sage]).toBe('running'));
  await server.restart();
  expect(slow.prompts).toEqual([]);
  const back = await playAgents(owner, 'slow');
  back.say(await back.nextPrompt(), reply('Done'), DONE);
  await vi.waitFor(() => expect(window.statuses[sage]).toBe('idle'));
  expect([window.chat(), back.prompts.length]).toEqual([['Owner: Work', 'Done'], 1]);
});

test('a run whose machine went away while it was being prepared begins once that is back', async () => {
  // An answer that reaches nobody.
  const slow = await playAgents(owner, 'slow', { answers: { 'worker:workspace-dir': () => ({ requestId: 'lost' }) } });
  const seat = { ...NEW_AGENT, label: 'Sage', machineId: slow.id, seedContext: true };
  const sage = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
  window.socket.emit('plove-message', sage, 'Work', null);
  await vi.waitFor(() => expect(window.statuses[sage]).toBe('running'));
  slow.socket.io.engine.close();
  await vi.waitUntil(() => [...liveRuns(server.ctx).values()].some(({ isLaunching }) => !isLaunching));
  const back = await playAgents(owner, 'slow');
  await vi.waitUntil(() => back.prompts.length > 0);
  back.say(back.prompts[0]!, reply('Done'), DONE);
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'Done']));
});

test('what can’t be stored is said again, and nothing ends that isn’t stored as ended', async () => {
  const run = await instruct('Work');
  machine.say(run, reply('Half'));
  await vi.waitFor(() => expect(window.chat()).toEqual(['Owner: Work', 'streaming! Half']));
  const { db } = server.ctx;
  const answers = [];
  // As with a full disk.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  db.pragma('query_only = 1');
  answers.push((await owner.call('POST', `/rooms/${roomId}/abort`)).status);
  const cutOff = new Promise((done) => machine.socket.once('disconnect', done));
  const rest: AgentEvent[] = [
    { kind: 'tool_start', callId: '1', name: 'Bash', detail: 'ls' },
    { kind: 'tool_done', callId: '1', name: 'Bash', detail: 'a.txt' },
    reply('Half a sentence'),
  ];
  const sayRest = () => {
    for (const [index, event] of rest.entries()) {
      const seq = 10 + index;
      machine.socket.emit('worker:agent-event', { ...run, seq, event }, () => answers.push(seq));
    }
  };
  sayRest();
  expect(await cutOff).toBe('transport close');
  db.pragma('query_only = 0');
  expect([answers, machine.aborts]).toEqual([[500], []]);

  await comeBack([{ roomId, agentId }]);
  sayRest();
  const chat = ['Owner: Work', 'Half', '[Bash] $ ls\n\na.txt'];
  await vi.waitFor(() => expect(window.chat()).toEqual([...chat, 'streaming! a sentence']));
  expect(answers).toEqual([500, 10, 11, 12]);
  await owner.call('POST', `/rooms/${roomId}/abort`);
  await vi.waitFor(() => expect(window.chat()).toEqual([...chat, 'a sentence', '* Bolt was stopped.']));
  expect(machine.aborts).toEqual([{ roomId, agentId }]);
});

test('a machine takes no more runs than its limit, and shows what it works on', async () => {
  await owner.call('PATCH', `/machines/${machine.id}`, { maxConcurrent: 1 });
  const other = (
    await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, label: 'Sage', machineId: machine.id })
  ).body.id;
  await instruct('Work');
  window.socket.emit('plove-message', other, 'Work too', null);
  await vi.waitFor(() => expect(window.errors).toEqual([expect.stringMatching(/^laptop runs one agent at a time/)]));
  expect((await owner.call('GET', `/machines/${machine.id}/runs`)).body.runs).toEqual([
    { roomId, roomName: 'Session', agentId, agentLabel: 'Bolt' },
  ]);
});
