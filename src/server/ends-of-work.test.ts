import { execFileSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Reply } from '../../test/stub-github';
import type { PullRequest } from '../../test/stub-github/pulls';
import type { Inbox } from '../common/api/notices';
import type { AskDigest, AskSource } from '../common/ask';
import type { Issue } from '../common/issues';
import type { RoomAgent } from '../common/rooms';
import { readCache } from './github/read-cache';
import { pollPullRequests } from './issues/follow-pulls';
import { pollReverts } from './issues/follow-reverts';
import { askEvents } from './testing/ask-events';
import { type IssueWorld, playCheckouts, playedAgent, startIssueWorld } from './testing/issues';
import { enter, NEW_AGENT } from './testing/room';
import type { TestPerson } from './testing/server';

let world: IssueWorld;
beforeAll(async () => {
  world = await startIssueWorld();
});
afterAll(() => world.close());

/** The member has filed it, and the owner has started its agent. */
async function start(title: string) {
  const { owner, member } = world;
  const issue = await world.file(world.repository(), { title, autoStart: false, machineId: null }, member);
  await owner.call('PATCH', `/issues/${issue.id}`, { machineId: world.machine.id });
  await world.act(issue, 'run-now');
  return { issue, agent: await world.agentOf(issue) };
}

/** Its work waits for review. */
async function inReview(title: string) {
  const { issue, agent } = await start(title);
  agent.write('a.txt', `${title}\n`);
  agent.end(`${title} is there.`);
  return { issue: await world.until(issue, 'in_review'), pull: world.github.pulls.at(-1)! };
}

/** What the server finds out by itself within some minutes. */
async function lookAtGithub(): Promise<void> {
  const { ctx } = world.server;
  readCache(ctx).expire();
  await pollPullRequests(ctx);
  await pollReverts(ctx);
}

type Agent = ReturnType<typeof playedAgent>;

/** What the integrator does, with the branch that it is to merge, in which session, beside which other agent. */
type Play = (agent: Agent, branch: string, room: { id: string }, other: RoomAgent) => unknown;

/** The owner has two agents that changed a file each, and presses “Integrate” for the first. */
async function integrate(label: string, play: Play, other = 'Other'): Promise<void> {
  const { owner, machine, orgId } = world;
  const repoUrl = `https://github.com/${world.repository()}`;
  const wanted = { name: `${label}’s session`, orgId, controlMode: 'open' };
  const room = (await owner.call('POST', '/rooms', wanted)).body;
  const agents: RoomAgent[] = [];
  for (const each of [label, other]) {
    const { path } = (await owner.call('POST', `/machines/${machine.id}/prepare-repo`, { repoUrl, orgId })).body;
    appendFileSync(`${path}/${each}.txt`, 'new\n');
    const seat = { ...NEW_AGENT, label: each, machineId: machine.id, repoPath: path };
    agents.push((await owner.call('POST', `/rooms/${room.id}/agents`, seat)).body);
  }
  await owner.call('POST', `/rooms/${room.id}/agents/${agents[0]!.id}/integrate`);
  await play(await world.agentOf(room), agents[0]!.branch!, room, agents[1]!);
  const job = async () => (await owner.call('GET', `/rooms/${room.id}`)).body.integrationJob;
  await vi.waitFor(async () => expect(await job()).toMatchObject({ status: 'idle' }));
}

const merge: Play = ({ run: { repoPath: cwd }, end }, branch) => {
  execFileSync('git', ['fetch', '-q', 'origin'], { cwd });
  execFileSync('git', ['merge', '-q', '--no-edit', `origin/${branch}`], { cwd });
  end('It is in.');
};

const refused: Play = async (...given) => {
  onTestFinished(world.github.route('POST /repos/:owner/:repo/pulls', () => new Reply(403, { message: 'Forbidden' })));
  await merge(...given);
};

/** The integrator asks whose file it shall be, and the member answers. */
const askFirst: Play = async (agent, branch, room, other) => {
  await agent.call('plove_ask_questions', { questions: [{ question: 'Whose a.txt shall it be?' }] });
  agent.end();
  await (await enter(world.member, room.id)).begin(agent.run.agentId, 'The first one’s');
  await merge(await world.agentOf(room), branch, room, other);
};

/** A colleague presses “Integrate” for the other agent, and leaves the team while that waits. */
const leaveMeanwhile: Play = async (agent, branch, room, other) => {
  const { owner, orgId, server } = world;
  const colleague = await server.person('Colleague');
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, { role: 'admin' })).body.invite;
  await colleague.call('POST', `/orgs/invites/${code}/join`);
  await colleague.call('POST', `/rooms/${room.id}/agents/${other.id}/integrate`);
  await owner.call('DELETE', `/orgs/${orgId}/members/${colleague.id}`);
  await merge(agent, branch, room, other);
};

/** The server begins anew while the integrator is at it. */
const restart: Play = async ({ run }, ...rest) => {
  const { owner, home, machine, server } = world;
  machine.socket.disconnect();
  await server.restart();
  const back = await playCheckouts(owner, machine.id, join(home.path, 'work'), { activeRuns: [run] });
  await merge(playedAgent(back, run), ...rest);
};

/** Per piece of work: the owner's notices, the member's, the list of issues, what Ardix calls it, and the digest. */
type Told = Record<string, (string | RegExp)[]>;

async function expectTold(expected: Told): Promise<void> {
  const { owner, member, server, orgId } = world;
  const noticesOf = async (person: TestPerson) =>
    ((await person.call('GET', '/notifications')).body as Inbox).items.map(({ title, body: text, roomName }) => ({
      // What an integrator asks doesn’t name the agent whose work it is about.
      title: title.startsWith('The work') ? title : `${title} ${roomName}`,
      told: title.startsWith('In review') ? 'In review' : `${title}. ${text}`,
    }));
  async function listed(told: string, question: string) {
    const sources: AskSource[] = [];
    for await (const event of askEvents(server.url, member, orgId, { question })) {
      if (event.type === 'done') sources.push(...event.message.sources);
    }
    return sources.map(({ title }) => ({ title, told }));
  }
  const issues: Issue[] = (await owner.call('GET', `/issues?orgId=${orgId}`)).body;
  const digest: AskDigest = (await member.call('GET', `/ask-nuvra/${orgId}/digest`)).body;
  const columns = [
    await noticesOf(owner),
    await noticesOf(member),
    issues.map(({ title, status, prState }) => ({ title, told: `${status}, ${prState}` })),
    [...(await listed('shipped', 'What shipped today?')), ...(await listed('reverted', 'What was reverted today?'))],
    digest.highlights.map(({ title, label }) => ({ title, told: label })),
  ];
  const cellsOf = (name: string) =>
    columns.map((all) => all.flatMap(({ title, told }) => (title.includes(name) ? told : [])).join(' | '));
  expect(Object.keys(expected).map((name) => [name, cellsOf(name)])).toEqual(
    Object.entries(expected).map(([name, cells]) => [
      name,
      cells.map((cell) => (typeof cell === 'string' ? cell : expect.stringMatching(cell))),
    ]),
  );
}

const LEFT_OUT = /^Left out: .*still on laptop, in \/\S+ on the branch .* \| In review$/;

const ISSUES: Told = {
  Merged: ['In review', 'In review', 'done, merged', 'shipped', 'Issue done'],
  'By others': ['In review', 'In review', 'done, merged', 'shipped', 'Issue done'],
  'Taken back': [
    /^Reverted: .*By pull request #\d+ \| In review$/,
    /^Reverted.* \| In review$/,
    ...['done, reverted', 'reverted', 'Reverted'],
  ],
  'Too early': [LEFT_OUT, LEFT_OUT, 'done, merged', 'shipped', 'Issue done'],
  'Only read': ['In review', 'In review', 'done, merged', 'shipped', 'Issue done'],
  'Marked done': ['In review', 'In review', 'done, open', '', 'In review'],
  Unclear: ['Needs input: Unclear. How often?', 'Needs input: Unclear. How often?', 'needs_input, undefined', '', ''],
  Broken: ['Failed: Broken. No credit', 'Failed: Broken. No credit', 'failed, undefined', '', ''],
};

test('however the work of an issue ends, notices, lists and Ardix tell it as it is, to those whose work it is', async () => {
  const { owner, member, github, server, orgId } = world;
  const byPeople = (pull: PullRequest) => github.mergePull(pull, 'squash', 'colleague');

  await world.act((await inReview('Merged')).issue, 'pull/merge', { method: 'squash' });
  byPeople((await inReview('By others')).pull);
  const { pull: reverted } = await inReview('Taken back');
  byPeople(reverted);
  await lookAtGithub();
  const body = `Reverts ${reverted.repository}#${reverted.number}`;
  github.pulls.push({ ...reverted, number: github.pulls.length + 1, title: 'Revert', body });
  await owner.call('PATCH', `/issues/${(await inReview('Marked done')).issue.id}`, { status: 'done' });
  const unclear = await start('Unclear');
  await unclear.agent.call('plove_ask_for_input', { question: 'How often?' });
  unclear.agent.end();
  const broken = await start('Broken');
  broken.agent.fail('No credit');
  await Promise.all([world.until(unclear.issue, 'needs_input'), world.until(broken.issue, 'failed')]);
  // These keep the two places for agents until GitHub was asked.
  for (const [title, files] of [
    ['Too early', ['half.txt']],
    ['Only read', []],
  ] as const) {
    const { issue, pull } = await inReview(title);
    await world.act(issue, 'run-now');
    const again = await world.agentOf(issue);
    const call = { callId: 'c1', name: 'Read', detail: 'a.txt' };
    world.machine.say(again.run, { kind: 'tool_start', ...call }, { kind: 'tool_done', ...call });
    for (const file of files) again.write(file, 'begun\n');
    byPeople(pull);
  }
  await lookAtGithub();
  // Nobody is told anything twice.
  await lookAtGithub();

  await expectTold(ISSUES);
  for await (const event of askEvents(server.url, member, orgId, { question: 'Is “Taken back” there?' })) {
    if (event.type === 'done') {
      expect(event.message.content).toMatch(/^> — Member, issue, [\w ]+, undone since \[1\]$/m);
    }
  }
});

test.each<[string, Play, Told]>([
  ['is made', merge, { Bolt: [/^The work of Bolt is in\. It is in\.$/, '', '', '', 'In review'] }],
  [
    'isn’t made',
    ({ end }) => end(),
    { Smith: [/^The work of Smith was left out\. Integrator ended without having merged it\.$/, '', '', '', ''] },
  ],
  [
    'GitHub refuses',
    refused,
    { Sage: [/^The work of Sage was left out\. .*may not open pull requests/, '', '', '', ''] },
  ],
  [
    'waits for an answer',
    askFirst,
    {
      Nova: [
        'The work of Nova is in. It is in. | Integrator asks you something. Whose a.txt shall it be?',
        'The work of Nova is in. It is in.',
        ...['', '', 'In review'],
      ],
    },
  ],
  [
    'somebody waits for who leaves',
    leaveMeanwhile,
    {
      Vera: ['The work of Vera is in. It is in.', '', '', '', 'In review'],
      Leo: [/^The work of Leo was left out\. Colleague had asked for it, and has left\./, '', '', '', ''],
    },
  ],
  ['a restart cuts off', restart, { Iris: ['The work of Iris is in. It is in.', '', '', '', 'In review'] }],
])('of a merge that %s they tell it as it is, too', async (_, play, told) => {
  const [label, other] = Object.keys(told);
  await integrate(label!, play, other);
  await expectTold(told);
});
