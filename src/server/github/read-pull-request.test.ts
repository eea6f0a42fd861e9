import { expect, onTestFinished, test } from 'vitest';
import { Reply, startStubGithub } from '../../../test/stub-github';
import { loadGithubDescription } from '../../../test/stub-github/description';
import { startTestServer } from '../testing/server';
import { mergePullRequest, pullRequestsOf } from './pull-requests';
import { readDiscussion, readFiles, readPullRequest } from './read-pull-request';
import { githubRepository } from './repository';

const description = await loadGithubDescription();

test.skipIf(!description)('the examples of GitHub’s own description are read as they are', async () => {
  const github = await startStubGithub();
  for (const method of ['GET', 'PUT']) github.route(`${method} /*path`, description!.exampleFor);
  github.route('POST /*path', (request) => new Reply(201, description!.exampleFor(request)));
  const server = await startTestServer({ config: { githubApi: github.url } });
  onTestFinished(() => server.close().finally(github.stop));
  const person = await server.person('Owner');
  await person.call('POST', '/workspace/github', { token: 'ghp_0123456789abcdef' });

  const repository = githubRepository(server.ctx, 'any', 'team/project');
  const pull = await readPullRequest(repository, 1347);
  expect(pull).toMatchObject({
    number: 1347,
    state: 'open',
    headRef: 'new-topic',
    changedFiles: 5,
    awaitsReview: true,
  });
  expect(await readFiles(repository, 1347)).toMatchObject([{ path: 'file1.txt', additions: 103, binary: false }]);
  expect(await readDiscussion(repository, pull)).toMatchObject({
    reviews: [{ id: '80', state: 'APPROVED', isInsider: true, submittedAt: Date.UTC(2019, 10, 17, 17, 43, 43) }],
    comments: [{ path: 'file1.txt', line: 2, reviewId: '42', isInsider: false }, { body: 'Me too' }],
    checks: [{ state: 'passed' }, { state: 'passed' }, { state: 'passed' }],
  });
  expect(await repository.hasBranch('feature/a')).toBe(true);
  expect((await mergePullRequest(repository, 1347, 'squash')).merged).toBe(true);
  const pulls = pullRequestsOf(server.ctx, person.personalId, 'https://github.com/team/project');
  const owner = { origin: 'room' as const, ownerId: 'room', personId: person.id };
  expect(await pulls.open({ head: 'work', base: 'main', title: 'Title', body: '', owner })).toMatch(/\/pull\/1347$/);
});

test.skipIf(!description)('a request or an answer that the description doesn’t allow is noticed', async () => {
  const github = await startStubGithub({ description });
  onTestFinished(github.stop);
  github.route('PUT /repos/team/project/pulls/1/merge', () => ({ merged: 'yes' }));
  const body = JSON.stringify({ merge_method: 'fast', titel: '' });
  await fetch(`${github.url}/repos/team/project/pulls/1/merge?force=1`, { method: 'PUT', body });
  expect(github.violations).toHaveLength(4);
});
