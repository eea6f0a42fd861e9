import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type StubGithub, startStubGithub } from '../../../test/stub-github';
import type { IntegrationJob } from '../../common/rooms';
import type { AgentEvent, WorkspaceGitSnapshot } from '../../common/worker';
import { EMPTY_GIT, enter, NEW_AGENT, type PlayedMachine, playAgents, type TestWindow } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { settleIntegrations } from './integrate';

const DONE: AgentEvent = { kind: 'done', result: '' };
const REPOSITORY = 'https://github.com/team/project';

let github: StubGithub;
let pulls: StubGithub['pulls'];
let server: TestServer;
let owner: TestPerson;
let machine: PlayedMachine;
let roomId: string;
let window: TestWindow;
/** Branches that the machine pushed. */
let pushed: string[];
/** How every checkout stands. */
let checkout: Partial<WorkspaceGitSnapshot>;

beforeAll(async () => {
  github = await startStubGithub();
  pulls = github.pulls;
  server = await startTestServer({ config: { githubApi: github.url } });
  owner = await server.person('Owner');
  await owner.call('POST', '/workspace/github', { token: github.issueToken('team') });
  let checkouts = 0;
  machine = await playAgents(owner, 'laptop', {
    maxConcurrent: 16,
    answers: {
      'worker:prepare-repo': () => ({ path: `/work/checkout-${++checkouts}` }),
      'worker:workspace-git': () => ({ snapshot: { ...EMPTY_GIT, branch: null, ...checkout } }),
      'worker:finalize-git': ({ branch }: { branch: string }) => {
        pushed.push(branch);
        return { pushed: true, branch };
      },
    },
  });
});
afterAll(async () => {
  await server.close();
  github.stop();
});
beforeEach(async () => {
  pulls.length = 0;
  pushed = [];
  checkout = { ahead: 1 };
  roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
  window = await enter(owner, roomId);
});

/** An agent with a clone of its own; gives its id and its branch. */
async function addAgent(label: string): Promise<{ id: string; branch: string }> {
  const wanted = { repoUrl: REPOSITORY, startingRef: 'develop' };
  const repoPath = (await owner.call('POST', `/machines/${machine.id}/prepare-repo`, wanted)).body.path;
  const seat = { ...NEW_AGENT, label, machineId: machine.id, repoPath };
  return (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body;
}
/** Has the machine take its time with pushing. */
function holdPushes() {
  const answer = machine.socket.listeners('worker:finalize-git')[0]!;
  const waiting: unknown[] = [];
  machine.socket.off('worker:finalize-git').on('worker:finalize-git', (request) => waiting.push(request));
  return {
    get held() {
      return waiting.length;
    },
    all() {
      machine.socket.off('worker:finalize-git').on('worker:finalize-git', answer);
      for (const request of waiting) answer(request);
    },
  };
}

const integrate = async ({ id }: { id: string }) =>
  (await owner.call('POST', `/rooms/${roomId}/agents/${id}/integrate`)).body;

test('the work of a single agent becomes its own pull request', async () => {
  const only = await addAgent('Bolt');
  expect(await integrate(only)).toMatchObject({ status: 'pr_ready', prUrl: `${REPOSITORY}/pull/1` });
  expect([pushed, pulls]).toMatchObject([[only.branch], [{ head: only.branch, base: 'develop' }]]);
  await vi.waitFor(() => expect(window.agents).toMatchObject([{ prUrl: `${REPOSITORY}/pull/1` }]));
  await vi.waitFor(() =>
    expect(window.chat()).toEqual([`* The work of Bolt is in its pull request: ${REPOSITORY}/pull/1`]),
  );
});

test('the work of several comes together in one branch, one after the other', async () => {
  const [one, two] = [await addAgent('Bolt'), await addAgent('Sage')];
  const first = machine.nextPrompt();
  const begun = await integrate(one);
  expect(begun).toMatchObject({ status: 'running', job: { status: 'running', sourceAgentId: one.id } });
  const merge = await first;
  expect(merge).toMatchObject({
    agentId: begun.integratorAgentId,
    prompt: expect.stringContaining(`origin/${one.branch}`),
  });
  await vi.waitFor(() =>
    expect(window.agents[2]).toMatchObject({ kind: 'integrator', branch: begun.integrationBranch }),
  );

  expect(await integrate(two)).toMatchObject({ status: 'queued', queuedBehind: { label: 'Bolt' } });
  const second = machine.nextPrompt();
  machine.say(merge, DONE);
  const next = await second;
  expect(next).toMatchObject({
    agentId: begun.integratorAgentId,
    prompt: expect.stringContaining(`origin/${two.branch}`),
  });
  machine.say(next, DONE);
  const job = () => window.last<{ job: IntegrationJob }>('integration-updated')?.job;
  await vi.waitFor(() => expect(job()).toEqual({ status: 'idle', queue: [] }));
  expect(pushed).toEqual([one.branch, begun.integrationBranch, two.branch, begun.integrationBranch]);
  expect(pulls.at(-1)).toMatchObject({ head: begun.integrationBranch, base: 'develop', title: 'Session' });
  expect((await owner.call('GET', `/rooms/${roomId}`)).body).toMatchObject({
    integrationPrUrl: expect.stringContaining('/pull/'),
    integrationJob: { status: 'idle' },
  });
});

test('what people have the integrator do meanwhile doesn’t count as the merge', async () => {
  const [one, two] = [await addAgent('Bolt'), await addAgent('Sage')];
  const first = machine.nextPrompt();
  const { integratorAgentId } = await integrate(one);
  machine.say(await first, DONE);
  await vi.waitFor(() => expect(window.last('integration-updated')).toMatchObject({ job: { status: 'idle' } }));

  const talk = machine.nextPrompt();
  window.socket.emit('plove-message', integratorAgentId, 'What did you decide?', null);
  await talk;
  const release = holdPushes();
  const integrating = integrate(two);
  await vi.waitFor(() => expect(release.held).toBe(1));
  const asked = () => github.requests.filter(({ method }) => method === 'POST');
  const before = asked().length;
  machine.say(await talk, DONE);
  await vi.waitFor(() => expect(window.statuses[integratorAgentId]).toBe('idle'));
  const merge = machine.nextPrompt();
  release.all();
  expect(await integrating).toMatchObject({ status: 'running' });
  expect(asked()).toHaveLength(before);
  machine.say(await merge, DONE);
  await vi.waitFor(() => expect(asked()).toHaveLength(before + 1));
});

test('a new integrator takes the place of one that somebody stopped', async () => {
  const [one, two] = [await addAgent('Bolt'), await addAgent('Sage')];
  const first = machine.nextPrompt();
  const before = await integrate(one);
  await first;
  await owner.call('POST', `/rooms/${roomId}/agents/${before.integratorAgentId}/stop`);
  await vi.waitFor(() => expect(window.last('integration-updated')).toMatchObject({ job: { status: 'idle' } }));

  const merge = machine.nextPrompt();
  const after = await integrate(two);
  expect(after).toMatchObject({ status: 'running' });
  expect(after.integratorAgentId).not.toBe(before.integratorAgentId);
  expect(await merge).toMatchObject({ agentId: after.integratorAgentId });
  machine.say(await merge, DONE);
  await vi.waitFor(() => expect(pulls).toMatchObject([{ head: after.integrationBranch, base: 'develop' }]));
});

test('nothing is merged in a session that was stopped meanwhile', async () => {
  const [one] = [await addAgent('Bolt'), await addAgent('Sage')];
  const release = holdPushes();
  const integrating = integrate(one);
  await vi.waitFor(() => expect(release.held).toBe(1));
  await owner.call('POST', `/rooms/${roomId}/stop`);
  const before = machine.prompts.length;
  release.all();
  expect((await integrating).error).toMatch(/^This session was stopped/);
  expect(machine.prompts).toHaveLength(before);
  expect((await owner.call('GET', `/rooms/${roomId}`)).body.integrationJob).toEqual({ status: 'idle', queue: [] });
});

test('a restart of the server ends what was waiting, with a word', async () => {
  const [one, two] = [await addAgent('Bolt'), await addAgent('Sage')];
  const release = holdPushes();
  const lost = integrate(one);
  await vi.waitFor(() => expect(release.held).toBe(1));
  expect(await integrate(two)).toMatchObject({ status: 'queued' });
  // As if it had been killed: nothing ends in good order.
  const { integration_job: job } = server.ctx.db
    .prepare('SELECT integration_job FROM rooms WHERE id = ?')
    .get(roomId) as {
    integration_job: string;
  };
  release.all();
  await lost;
  await owner.call('POST', `/rooms/${roomId}/stop`);
  server.ctx.db.prepare('UPDATE rooms SET integration_job = ? WHERE id = ?').run(job, roomId);
  settleIntegrations(server.ctx);
  const { room, messages } = (await owner.call('GET', `/rooms/${roomId}/export`)).body;
  expect(room.integrationJob).toEqual({ status: 'idle', queue: [] });
  expect(messages.slice(-2).map(({ content }: { content: string }) => content)).toEqual([
    expect.stringMatching(/^The work of Bolt .* restarted/),
    expect.stringMatching(/^The work of Sage .* restarted/),
  ]);
});

test('an agent that can’t be merged says why, and nothing stays busy', async () => {
  const [one] = [await addAgent('Bolt'), await addAgent('Sage')];
  const run = machine.nextPrompt();
  window.socket.emit('plove-message', one.id, 'Work', null);
  await run;
  expect(await integrate(one)).toEqual({ error: 'Bolt is still working. Wait for it, or stop it first.' });
  const folder = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body;
  expect((await integrate(folder)).error).toMatch(/has no repository/);
  expect((await owner.call('GET', `/rooms/${roomId}`)).body.integrationJob).toBeUndefined();
});

test.each([
  ['without commits', { ahead: 0, upstream: 'origin/develop' }, 'Bolt has changed nothing yet.'],
  ['with conflicts', { conflicts: ['a.txt'] }, 'Nothing was pushed: the agent left conflicts in a.txt.'],
])('a checkout %s isn’t pushed', async (_what, state, error) => {
  const { id } = await addAgent('Bolt');
  checkout = state;
  expect((await owner.call('POST', `/rooms/${roomId}/agents/${id}/integrate`)).body).toEqual({ error });
  expect([pushed, pulls]).toEqual([[], []]);
});
