import { afterAll, expect, test } from 'vitest';
import { startStubGithub } from '../../../test/stub-github';
import { teamOf } from '../testing/integrations';
import { startTestServer } from '../testing/server';
import { workspaceRepository } from './repository';

const github = await startStubGithub();
const server = await startTestServer({ config: { githubApi: github.url } });
afterAll(() => server.close().finally(github.stop));

test('the admins hear once of each token of the workspace that GitHub refuses', async () => {
  const [owner, member] = [await server.person('Owner'), await server.person('Member')];
  const orgId = await teamOf(owner, member);
  const repoUrl = github.createRepository('team/project', { a: '' });
  const look = () => workspaceRepository(server.ctx, orgId, repoUrl).requireReached();
  const told = async (person = owner): Promise<string[]> =>
    (await person.call('GET', '/notifications')).body.items.map(({ title }: { title: string }) => title);
  const status = async () => (await member.call('GET', `/workspace/github?orgId=${orgId}`)).body;
  const title = 'GitHub no longer accepts the workspace’s token';
  for (const times of [1, 2]) {
    await owner.call('POST', '/workspace/github', { orgId, token: github.issueToken('team') });
    await look();
    expect((await status()).isRefused).toBeUndefined();
    github.tokens.clear();
    for (let looks = 0; looks < 2; looks++) await expect(look()).rejects.toThrow('Connect GitHub again');
    expect(await told()).toEqual(Array(times).fill(title));
    expect((await status()).isRefused).toBe(true);
  }
  expect(await told(member)).toEqual([]);
});
