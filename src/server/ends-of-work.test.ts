import { execFileSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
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
import { type IssueWorld, startIssueWorld } from './testing/issues';
import { enter, NEW_AGENT } from './testing/room';
import type { TestPerson } from './testing/server';

let world: IssueWorld;
beforeAll(async () => {
  world = await startIssueWorld();
});
afterAll(() => world.close());

/** The member has filed it, and the owner has started its agent, whose work waits for review. */
async function inReview(title: string) {
  const { owner, member, github } = world;
  const filed = await world.file(world.repository(), { title, autoStart: false, machineId: null }, member);
  await owner.call('PATCH', `/issues/${filed.id}`, { machineId: world.machine.id });
  await world.act(filed, 'run-now');
  const agent = await world.agentOf(filed);
  agent.write('a.txt', `${title}\n`);
  agent.end(`${title} is there.`);
  return { issue: await world.until(filed, 'in_review'), pull: github.pulls.at(-1)! };
}

/** What the server finds out by itself within some minutes. */
async function lookAtGithub(): Promise<void> {
  const { ctx } = world.server;
  readCache(ctx).expire();
  await pollPullRequests(ctx);
  await pollReverts(ctx);
}

/** The owner has two agents that changed a file each, and presses “Integrate” for the first. */
async function integrate(label: string, play: (folder: string, branch: string) => void): Promise<void> {
  const { owner, machine, orgId } = world;
  const repoUrl = `https://github.com/${world.repository()}`;
  const room = (await owner.call('POST', '/rooms', { name: `${label}’s session`, orgId })).body;
  const window = await enter(owner, room.id);
  const agents: RoomAgent[] = [];
  for (const each of [label, 'Other']) {
    const { path } = (await owner.call('POST', `/machines/${machine.id}/prepare-repo`, { repoUrl, orgId })).body;
    appendFileSync(`${path}/${each}.txt`, 'new\n');
    const seat = { ...NEW_AGENT, label: each, machineId: machine.id, repoPath: path };
    agents.push((await owner.call('POST', `/rooms/${room.id}/agents`, seat)).body);
  }
  await owner.call('POST', `/rooms/${room.id}/agents/${agents[0]!.id}/integrate`);
  const { run, end } = await world.agentOf(room);
  play(run.repoPath, agents[0]!.branch!);
  end('It is in.');
  await vi.waitUntil(() => window.last<{ job: { status: string } }>('integration-updated')?.job.status === 'idle');
}

const merge = (cwd: string, branch: string) => {
  execFileSync('git', ['fetch', '-q', 'origin'], { cwd });
  execFileSync('git', ['merge', '-q', '--no-edit', `origin/${branch}`], { cwd });
};

/** Told to whoever wrote the issue and to whoever started it. */
const LEFT = /^Left out: .*still on laptop, in \/\S+ on the branch/;
/** Per piece of work: the owner's notice, the member's, the list of issues, what Ardix calls it, and the digest. */
const TOLD: Record<string, (string | RegExp)[]> = {
  Merged: ['', '', 'done, merged', 'shipped', 'Issue done'],
  'By others': ['', '', 'done, merged', 'shipped', 'Issue done'],
  'Taken back': [/^Reverted: .*By pull request #\d+$/, /^Reverted/, 'done, reverted', 'reverted', 'Reverted'],
  'Too early': [LEFT, LEFT, 'done, merged', 'shipped', 'Issue done'],
  'Only read': ['', '', 'done, merged', 'shipped', 'Issue done'],
  'Marked done': ['', '', 'done, open', '', 'In review'],
  Bolt: [/^The work of Bolt is in\. It is in\.$/, '', '', '', 'In review'],
  Smith: [/^The work of Smith was left out\. Integrator ended without having merged it\.$/, '', '', '', ''],
  Sage: [/^The work of Sage was left out\. .*may not open pull requests/, '', '', '', ''],
};

test('however work ends, notices, lists and Ardix tell it as it is, to those whose work it is', async () => {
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

  await integrate('Bolt', merge);
  await integrate('Smith', () => {});
  const undo = github.route('POST /repos/:owner/:repo/pulls', () => new Reply(403, { message: 'Forbidden' }));
  await integrate('Sage', merge);
  undo();

  const noticesOf = async (person: TestPerson) =>
    ((await person.call('GET', '/notifications')).body as Inbox).items
      .filter(({ title }) => !title.startsWith('In review'))
      .map(({ title, body: text }) => ({ title, told: `${title}. ${text}` }));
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
  const told = Object.keys(TOLD).map((name) => [
    name,
    columns.map((all) =>
      all
        .filter(({ title }) => title.includes(name))
        .map((each) => each.told)
        .join(' | '),
    ),
  ]);
  const expected = Object.entries(TOLD).map(([name, cells]) => [
    name,
    cells.map((cell) => (typeof cell === 'string' ? cell : expect.stringMatching(cell))),
  ]);
  expect(told).toEqual(expected);
  for await (const event of askEvents(server.url, member, orgId, { question: 'Is “Taken back” there?' })) {
    if (event.type === 'done') {
      expect(event.message.content).toMatch(/^> — Member, issue, [\w ]+, undone since \[1\]$/m);
    }
  }
});
