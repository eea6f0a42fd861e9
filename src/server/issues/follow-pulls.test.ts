import { afterAll, expect, test, vi } from 'vitest';
import { startStubGithub } from '../../../test/stub-github';
import { pullStateOf } from '../github/opened-pulls';
import { pullRequestsOf } from '../github/pull-requests';
import { readCache } from '../github/read-cache';
import { roomMigrations } from '../rooms/schema';
import { teamOf } from '../testing/integrations';
import { NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer } from '../testing/server';
import { pollPullRequests } from './follow-pulls';
import { pollReverts } from './follow-reverts';

const github = await startStubGithub();
const server = await startTestServer({ config: { githubApi: github.url } });
afterAll(() => server.close().finally(github.stop));
const { db } = server.ctx;
const owner = await server.person('Owner');
const orgId = await teamOf(owner, await server.person('Member'));
await owner.call('POST', '/workspace/github', { orgId, token: github.issueToken('team') });
const repoUrl = github.createRepository('team/project', { 'a.txt': 'one\n' });
const states = () => db.prepare("SELECT state FROM pull_requests WHERE origin = 'room' ORDER BY url").pluck().all();

async function openPull(ownerId: string, head: string): Promise<string> {
  github.commitFiles('team/project', head, { [`${head}.txt`]: 'new\n' });
  const work = { origin: 'room', ownerId, personId: owner.id } as const;
  return pullRequestsOf(server.ctx, orgId, repoUrl).open({ head, base: 'main', title: head, body: '', owner: work });
}

test('a session’s pull requests are followed until they are merged, also when one is closed for a time or reverted', async () => {
  const roomId = (await owner.call('POST', '/rooms', { name: 'Room', orgId })).body.id;
  await openPull(roomId, 'first');
  await openPull(roomId, 'second');
  const [first, second] = github.pulls;
  const look = async () => {
    readCache(server.ctx).expire();
    github.requests.length = 0;
    await pollPullRequests(server.ctx);
    const asked = github.requests.length;
    await pollReverts(server.ctx);
    return [...states(), asked];
  };
  expect(await look()).toEqual(['open', 'open', 1]);
  github.mergePull(first!, 'squash', 'colleague');
  second!.state = 'closed';
  expect(await look()).toEqual(['merged', 'closed', 3]);
  expect(await look()).toEqual(['merged', 'closed', 1]);
  second!.state = 'open';
  github.pulls.push({ ...first!, number: 3, title: 'Revert', body: 'Reverts team/project#1' });
  expect(await look()).toEqual(['reverted', 'open', 2]);
  await look();
  const { items } = (await owner.call('GET', '/notifications')).body;
  expect(items).toMatchObject([{ title: 'Reverted: first', body: 'By pull request #3', href: `/room/${roomId}` }]);
  // The branch of an agent that went on has the same pull request.
  await openPull(roomId, 'second');
  expect(states()).toEqual(['reverted', 'open']);
});

test('those from before the table are in it once', async () => {
  const machine = await playAgents(owner, 'laptop');
  const roomId = (await owner.call('POST', '/rooms', { name: 'Old', orgId })).body.id;
  const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: machine.id })).body
    .id;
  const pull = {
    repository: 'team/project',
    number: 9,
    author: 'team',
    head: 'old',
    base: 'main',
    title: 'Old',
    body: '',
  };
  github.pulls.push({ ...pull, state: 'closed' });
  db.prepare('UPDATE seats SET pr_url = ? WHERE id = ?').run(`${repoUrl}/pull/9`, agentId);
  db.exec('DELETE FROM pull_requests');
  db.exec(roomMigrations.find((step) => step.includes('pull_requests'))!);
  expect(states()).toEqual(['open']);
  await pollPullRequests(server.ctx);
  expect(states()).toEqual(['closed']);
});

test('a merge that was taken back while the server was off is known soon after its start', async () => {
  const roomId = (await owner.call('POST', '/rooms', { name: 'Night', orgId })).body.id;
  const url = await openPull(roomId, 'night');
  const pull = github.pulls.at(-1)!;
  github.mergePull(pull, 'squash', 'colleague');
  github.pulls.push({ ...pull, number: pull.number + 1, title: 'Revert', body: `Reverts #${pull.number}` });
  await server.restart();
  await vi.waitFor(() => expect(pullStateOf(server.ctx.db, url)).toBe('reverted'));
});
