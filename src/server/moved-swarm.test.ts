import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ATTIC_CREDENTIAL, MOVED_SWARM_AT, writeOldWork } from '../../test/old-data';
import { createStandInHome } from '../../test/stand-in-home';
import { startStubGithub } from '../../test/stub-github';
import { SWARM_REPOSITORY } from '../../test/swarm-script';
import type { SwarmSnapshot } from '../common/swarms';
import type { WorkerRequests } from '../common/worker';
import { issueToken } from './accounts/tokens';
import { allRows } from './testing/every-table';
import { playAgents } from './testing/room';
import { clientOf, startTestServer, type TestPerson } from './testing/server';

const REPOSITORY = 'acme/shop';

test('what a swarm had finished where it isn’t any more is delivered once after an update, and it goes on from that', async () => {
  const home = createStandInHome();
  writeOldWork(home.path, 'moved-swarm');
  vi.setSystemTime(MOVED_SWARM_AT);
  const github = await startStubGithub();
  github.createRepository(REPOSITORY, SWARM_REPOSITORY);
  const server = await startTestServer({ config: { dataDir: join(home.path, 'server'), githubApi: github.url } });
  const sockets: Socket[] = [];
  onTestFinished(async () => {
    for (const socket of sockets) socket.disconnect();
    await server.close();
    github.stop();
    home.remove();
  });
  const signedIn = (token: string) => ({ ...clientOf(server.url, token, sockets), token }) as TestPerson;
  const { people, machines, swarms } = allRows(server.ctx.db);
  const owner = signedIn(issueToken(server.ctx.db, people!.find(({ name }) => name === 'Owner')!.id as string));
  const [{ id, org_id: orgId }] = swarms as [{ id: string; org_id: string }];
  await owner.call('POST', '/workspace/github', { orgId, token: github.issueToken('owner') });
  const read = async (): Promise<SwarmSnapshot> => (await owner.call('GET', `/swarms/${id}`)).body;
  const unfinished = async () =>
    (await read()).tasks.flatMap(({ status, title }) => (status === 'done' ? [] : `${title}: ${status}`));
  const rest = ['Add what was built: pending', 'Verify the build: pending'];
  expect(await unfinished()).toEqual([
    'Set cache=on: claimed',
    'Set retries=3: claimed',
    'Merge both changes: pending',
    ...rest,
  ]);

  const delivered: string[] = [];
  const idOf = (name: string | null) => machines!.find((machine) => machine.name === name)!.id as string;
  await playAgents(signedIn(ATTIC_CREDENTIAL), idOf('Attic'), {
    answers: {
      'worker:finalize-git'({ repoPath, branch }: WorkerRequests['worker:finalize-git']['payload']) {
        delivered.push(repoPath);
        github.commitFiles(REPOSITORY, branch, { [branch]: 'built' });
        return { pushed: true, branch, sha: github.git(REPOSITORY, 'rev-parse', branch).trim() };
      },
    },
  });
  await expect.poll(unfinished).toEqual(['Merge both changes: claimed', ...rest]);
  expect(delivered.map((path) => path.replace(home.path, '')).toSorted()).toEqual([
    '/builder/nuvra-work/shop-4443856a',
    '/builder/nuvra-work/shop-b896f010',
  ]);

  const laptop = await playAgents(owner, idOf(null), {
    answers: { 'worker:prepare-repo': ({ dir }: { dir: string }) => ({ path: `/work/${dir}` }) },
  });
  await vi.waitUntil(() => laptop.prompts.length > 0);
  expect(laptop.prompts.map(({ prompt }) => prompt.slice(0, 15))).toEqual(['You are @merger']);
});
