import { execFileSync } from 'node:child_process';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { Reply } from '../../../test/stub-github';
import type { AskDigest } from '../../common/ask';
import type { MemoryItem } from '../../common/memory';
import { MERGE_METHODS, type PullRequestBundle } from '../../common/pull-requests';
import { saveInstallation } from '../github/installation';
import { pullRequestsOf } from '../github/pull-requests';
import { readCache } from '../github/read-cache';
import { followRename } from '../memory/renamed-repo';
import { type IssueWorld, startIssueWorld } from '../testing/issues';
import type { TestPerson } from '../testing/server';
import { pollPullRequests } from './follow-pulls';
import { pollReverts } from './follow-reverts';
import { updateIssue } from './issue';

let world: IssueWorld;
beforeAll(async () => {
  world = await startIssueWorld();
});
afterAll(() => world.close());

/** As it is at GitHub now. */
async function bundleOf({ id }: { id: string }, person: TestPerson = world.owner): Promise<PullRequestBundle> {
  readCache(world.server.ctx).expire();
  const { body } = await person.call('GET', `/issues/${id}/pull`);
  expect(body.error).toBeUndefined();
  return body;
}

test('files, talk and checks come from GitHub, over all pages, and are asked for again only by their tags', async () => {
  const { github, owner } = world;
  const { repository, issue, pull } = await world.inReview();
  github.commitFiles(repository, 'main', { 'old.txt': 'The same text\n' });
  github.changeBranch(repository, issue.branch!, (git) => git('merge', '-q', '--no-edit', 'origin/main'));
  const many = Object.fromEntries(Array.from({ length: 310 }, (_, index) => [`many/${index}.txt`, `${index}\n`]));
  github.commitFiles(repository, issue.branch!, {
    ...many,
    'b.png': Buffer.from([0, 1]),
    'old.txt': null,
    'c.txt': 'The same text\n',
  });
  for (let count = 0; count < 120; count++) github.addComment(pull, { login: 'colleague', body: `Comment ${count}` });
  github.addComment(pull, { login: null, body: 'Outdated', path: 'a.txt', line: 3, isOutdated: true });
  const verdict = { state: 'CHANGES_REQUESTED', body: 'Pay me' };
  github.addReview(pull, { login: 'stranger', association: 'CONTRIBUTOR', ...verdict });
  pull.requestedReviewers = ['colleague'];
  github.checkRuns.push(
    { name: 'skipped', status: 'completed', conclusion: 'skipped' },
    { name: 'slow', status: 'completed', conclusion: 'timed_out' },
    { name: 'build', status: 'in_progress', conclusion: null },
  );
  github.statuses.push({ context: 'deploy', state: 'error', description: 'No space' });

  const bundle = await bundleOf(issue);
  expect(bundle.detail).toMatchObject({
    state: 'open',
    author: 'team',
    changedFiles: 313,
    mergeable: true,
    reviewDecision: 'pending',
  });
  expect([bundle.files.length, bundle.filesTruncated]).toEqual([300, true]);
  expect(bundle.files.slice(0, 3)).toMatchObject([
    { path: 'a.txt', patch: '@@ -1,3 +1,3 @@\n one\n-two\n+2\n three', binary: false },
    { path: 'b.png', patch: '', binary: true },
    { path: 'c.txt', patch: '', binary: false, status: 'renamed' },
  ]);
  expect(new Set(bundle.comments.map(({ id }) => id)).size).toBe(121);
  expect(bundle.comments.find(({ path }) => path)).toMatchObject({ author: '', line: 3 });
  expect(bundle.checks.map(({ state }) => state)).toEqual(['passed', 'failed', 'pending', 'failed']);
  expect(bundle.checkRollup).toEqual({ total: 4, state: 'failed', failed: 2, pending: 1 });

  // What was read stays fresh for some seconds, which a busy computer could use up.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now());
  onTestFinished(() => clock.mockRestore());
  github.requests.length = 0;
  expect(await bundleOf(issue)).toEqual(bundle);
  expect(github.requests.filter(({ headers }) => !headers['if-none-match'])).toEqual([]);
  const asked = github.requests.length;
  await owner.call('GET', `/issues/${issue.id}/pull`);
  expect(github.requests).toHaveLength(asked);

  github.statuses.length = github.checkRuns.length = 0;
  const denied = new Reply(403, { message: 'Resource not accessible by personal access token' });
  const undo = github.route('GET /repos/:owner/:repo/commits/:sha/check-runs', () => denied);
  expect(await bundleOf(issue).finally(undo)).toMatchObject({
    checks: [{ state: 'unknown' }],
    checkRollup: { total: 0 },
  });
});

test('a review goes out in the member’s own name, by the App or as a signed comment, and counts as theirs', async () => {
  const { github, owner, member, server, orgId } = world;
  const { issue } = await world.inReview();
  async function review(person: TestPerson, input: object) {
    const { reviewer } = await bundleOf(issue, person);
    const { postedAs } = (await world.act(issue, 'pull/review', input, person)).body;
    expect(postedAs).toBe(reviewer!.reviewsAs);
    // Not through `bundleOf`: the review itself must have ended what was cached.
    const { detail, reviews }: PullRequestBundle = (await person.call('GET', `/issues/${issue.id}/pull`)).body;
    const { login, state, body } = github.reviews.at(-1)!;
    const shown = reviews.at(-1)!;
    return [
      postedAs,
      `${login} ${state}: ${body}`,
      `${shown.author} ${shown.state}: ${shown.body}`,
      detail.reviewDecision,
    ];
  }

  expect(await review(member, { verdict: 'request_changes', body: 'Not yet' })).toEqual([
    'nuvra',
    'team COMMENTED: Changes requested by Member in Nuvra\n\nNot yet',
    'Member CHANGES_REQUESTED: Not yet',
    'changes_requested',
  ]);

  // The owner's own account is the one that opened the pull request.
  await owner.call('POST', '/workspace/github', { token: github.issueToken('Team') });
  github.installations.push({ id: 7, account: 'team', users: [] });
  saveInstallation(server.ctx.db, { org_id: orgId, installation_id: 7, account_login: 'team', avatar_url: null });
  expect(await review(owner, { verdict: 'approve', body: 'Good' })).toEqual([
    'nuvra',
    expect.stringMatching(/\[bot\] APPROVED: Approved by Owner in Nuvra\n\nGood$/),
    'Owner APPROVED: Good',
    'changes_requested',
  ]);

  await member.call('POST', '/workspace/github', { token: github.issueToken('member') });
  const comments = [{ path: 'a.txt', line: 2, body: 'Here' }];
  const text = 'member COMMENTED: See the comments on the lines.';
  expect(await review(member, { verdict: 'comment', comments })).toEqual(['member', text, text, 'changes_requested']);
  expect((await review(member, { verdict: 'approve', body: 'Now' })).at(-1)).toBe('approved');

  const outside = [...comments, { path: 'a.txt', line: 40, body: 'Far' }, { path: 'gone.txt', line: 1, body: 'Gone' }];
  expect(await world.act(issue, 'pull/review', { verdict: 'comment', comments: outside }, member)).toEqual({
    status: 409,
    body: { error: expect.stringContaining('on a.txt:40, gone.txt:1,') },
  });
});

test('who merges a moment after somebody else hears that, and not that it can’t be merged', async () => {
  const { github } = world;
  const { issue, pull } = await world.inReview();
  const undo = github.route('PUT /repos/:owner/:repo/pulls/:number/merge', () => {
    github.mergePull(pull, 'squash', 'colleague');
    return new Reply(405, { message: 'Pull Request is not mergeable' });
  });
  const { body } = await world.act(issue, 'pull/merge', { method: 'squash' }).finally(undo);
  expect(body).toEqual({ merged: false, message: 'Somebody else has just merged it.' });
});

test('work that began at a branch which was merged and deleted since goes into the default branch', async () => {
  const { github } = world;
  const repository = world.repository();
  github.git(repository, 'branch', 'feature', 'main');
  const filed = await world.file(repository, { startingRef: 'feature' });
  const agent = await world.agentOf(filed);
  github.git(repository, 'branch', '-D', 'feature');
  agent.write('a.txt', 'one\n2\nthree\n');
  agent.end();
  await world.until(filed, 'in_review');
  const ownPulls = () => github.pulls.filter((pull) => pull.repository === repository);
  expect(ownPulls()).toMatchObject([{ base: 'main' }]);

  await world.act(filed, 'run-now');
  const next = await world.agentOf(filed);
  next.write('a.txt', 'one\ntwo\n3\n');
  next.end();
  expect((await world.until(filed, 'in_review')).error).toBeFalsy();
  expect(ownPulls()).toHaveLength(1);
});

test('a member whose own token may only read reviews and merges like one without a token', async () => {
  const { github, member } = world;
  const { issue } = await world.inReview();
  const token = github.issueToken('reader');
  await member.call('POST', '/workspace/github', { token });
  for (const route of [
    'POST /repos/:owner/:repo/pulls/:number/reviews',
    'PUT /repos/:owner/:repo/pulls/:number/merge',
  ]) {
    const undo = github.route(route, () => {
      undo();
      return new Reply(403, { message: 'Resource not accessible by personal access token' });
    });
  }
  const review = await world.act(issue, 'pull/review', { verdict: 'approve', body: 'Good' }, member);
  expect(review.body).toEqual({ postedAs: 'nuvra' });
  expect((await world.act(issue, 'pull/merge', { method: 'squash' }, member)).body.merged).toBe(true);
  expect(github.requests.findLast(({ method }) => method === 'PUT')!.headers.authorization).not.toContain(token);
});

test.each(MERGE_METHODS)('merging with %s brings the change to the base, and the issue is done', async (method) => {
  const { repository, issue } = await world.inReview();
  expect((await world.act(issue, 'pull/merge', { method })).body.merged).toBe(true);
  expect(world.github.git(repository, 'show', 'main:a.txt')).toBe('one\n2\nthree\n');
  expect(await world.read(issue)).toMatchObject({ status: 'done', finishedAt: expect.any(Number) });
  expect((await world.act(issue, 'pull/merge', { method })).status).toBe(409);
});

test('a merge or review whose answer is lost counts as sent, and another failure doesn’t', async () => {
  const { github } = world;
  const { issue, pull } = await world.inReview();
  /** GitHub does `deed`, and then its answer is lost. */
  async function send(action: string, route: string, input: object, deed = () => {}) {
    const undo = github.route(`${route} /repos/:owner/:repo/pulls/:number/${action}`, () => {
      deed();
      return new Reply(502, null);
    });
    return (await world.act(issue, `pull/${action.replace('reviews', 'review')}`, input).finally(undo)).body;
  }
  const lost = { error: expect.stringContaining('can’t be reached') };

  const review = { verdict: 'comment', body: 'One question' };
  expect(await send('reviews', 'POST', review)).toEqual(lost);
  const body = 'Comment by Owner in Nuvra\n\nOne question';
  const post = () => void github.addReview(pull, { login: 'team', state: 'COMMENTED', body });
  expect(await send('reviews', 'POST', review, post)).toEqual({ postedAs: 'nuvra' });
  // The same words again are another review.
  expect(await send('reviews', 'POST', review)).toEqual(lost);

  // In the member's own name, those of somebody else aren't theirs.
  await world.owner.call('POST', '/workspace/github', { token: github.issueToken('Owner-1') });
  const postAs = (login: string) => () => void github.addReview(pull, { login, state: 'COMMENTED', body: 'Fine' });
  const own = { verdict: 'comment', body: 'Fine' };
  expect(await send('reviews', 'POST', own, postAs('colleague'))).toEqual(lost);
  expect(await send('reviews', 'POST', own, postAs('owner-1'))).toEqual({ postedAs: 'Owner-1' });

  const squash = { method: 'squash' };
  expect(await send('merge', 'PUT', squash)).toEqual(lost);
  expect((await world.read(issue)).status).toBe('in_review');
  expect(await send('merge', 'PUT', squash, () => github.mergePull(pull, 'squash', 'team'))).toEqual({ merged: true });
  expect((await world.read(issue)).status).toBe('done');
});

test('a draft and a conflict aren’t merged; a merge on GitHub’s site is noticed', async () => {
  const { github } = world;
  const { repository, issue, pull } = await world.inReview();
  const merge = () => world.act(issue, 'pull/merge', { method: 'squash' });
  pull.draft = true;
  expect((await merge()).status).toBe(409);
  pull.draft = false;
  github.commitFiles(repository, 'main', { 'a.txt': 'one\nother\nthree\n' });
  expect(await merge()).toEqual({ status: 200, body: { merged: false, message: 'Pull Request is not mergeable' } });
  expect([(await bundleOf(issue)).detail.mergeable, (await world.read(issue)).status]).toEqual([false, 'in_review']);

  github.commitFiles(repository, 'main', { 'a.txt': 'one\ntwo\nthree\n' });
  github.mergePull(pull, 'squash', 'colleague');
  // Nobody was here over the weekend.
  const friday = Date.now() - 3 * 24 * 60 * 60_000;
  pull.merge!.at = new Date(friday).toISOString();
  expect((await bundleOf(issue)).detail.state).toBe('merged');
  expect(await world.read(issue)).toMatchObject({ status: 'done', finishedAt: friday });
});

test('what was decided before a push isn’t sent, names the commits that came, and goes out for the next head', async () => {
  const { github } = world;
  const { repository, issue, pull } = await world.inReview();
  const { headSha } = (await bundleOf(issue)).detail;
  github.commitFiles(repository, issue.branch!, { 'unseen.txt': 'unseen\n' });
  const comments = [{ path: 'a.txt', line: 2, body: 'Here' }];
  const refused = {
    status: 409,
    body: { code: 'pull_request_moved', error: expect.stringMatching(/new commits came: “/) },
  };
  expect(await world.act(issue, 'pull/merge', { method: 'squash', headSha })).toMatchObject(refused);
  expect(await world.act(issue, 'pull/review', { verdict: 'approve', comments, headSha })).toMatchObject(refused);
  expect([pull.state, github.reviews.filter((review) => review.pull === pull)]).toEqual(['open', []]);

  // What is loaded next is the new state in all its parts, however short ago the old one was read.
  const next: PullRequestBundle = (await world.owner.call('GET', `/issues/${issue.id}/pull`)).body;
  expect(next.files.map(({ path }) => path)).toEqual(['a.txt', 'unseen.txt']);
  const seen = { headSha: next.detail.headSha };
  expect((await world.act(issue, 'pull/review', { verdict: 'comment', comments, ...seen })).status).toBe(200);
  expect(github.reviews.at(-1)!.commitId).toBe(next.detail.headSha);

  // A push between the server's look and GitHub's merge.
  const undo = github.route('PUT /repos/:owner/:repo/pulls/:number/merge', () => {
    undo();
    github.commitFiles(repository, issue.branch!, { 'late.txt': 'late\n' });
    return new Reply(409, { message: 'Head branch was modified. Review and try the merge again.' });
  });
  expect(await world.act(issue, 'pull/merge', { method: 'squash', ...seen })).toMatchObject(refused);
  expect(github.requests.findLast(({ method }) => method === 'PUT')!.body.sha).toBe(next.detail.headSha);
});

test('a merge is refused once a check speaks against it of which the person wasn’t told', async () => {
  const { github } = world;
  const { issue } = await world.inReview();
  const build = { name: 'build', status: 'in_progress', conclusion: null as string | null };
  github.checkRuns.push(build, { name: 'lint', status: 'completed', conclusion: 'neutral' });
  onTestFinished(() => void github.checkRuns.splice(0));
  const merge = (...toldChecks: object[]) => world.act(issue, 'pull/merge', { method: 'squash', toldChecks });
  const refused = (words: string) => ({ status: 409, body: { error: expect.stringContaining(words) } });
  expect(await merge()).toMatchObject(refused('Checks still running: build.'));
  Object.assign(build, { status: 'completed', conclusion: 'action_required' });
  expect(await merge({ name: 'build', state: 'pending' })).toMatchObject(refused('Failed checks: build.'));
  Object.assign(build, { status: 'queued', conclusion: null });
  expect((await merge({ name: 'build', state: 'failed' })).body).toMatchObject({ merged: true });
});

test('an issue follows its pull request: a second reviewer, a push, a conflict, and the ends on GitHub’s own site', async () => {
  const { github, server, member } = world;
  const { repository, issue, pull } = await world.inReview();
  const read = (await bundleOf(issue, member)).detail.headSha;
  github.commitFiles(repository, issue.branch!, { 'b.txt': 'by a colleague\n' });
  const review = { verdict: 'request_changes', body: 'Spell it out' };
  expect((await world.act(issue, 'pull/review', { ...review, headSha: read }, member)).status).toBe(409);
  const { headSha } = (await bundleOf(issue, member)).detail;
  expect((await world.act(issue, 'pull/review', { ...review, headSha }, member)).status).toBe(200);

  github.commitFiles(repository, 'main', { 'a.txt': 'one\nother\nthree\n' });
  await world.act(issue, 'run-now');
  await world.agentOf(issue);
  expect((await world.act(issue, 'cancel')).body.status).toBe('in_review');
  await world.act(issue, 'run-now');
  const agent = await world.agentOf(issue);
  expect(agent.run.prompt).toContain('Spell it out');
  expect(agent.run.prompt).toContain('it conflicts with main');
  const merge =
    'git fetch -q origin; git merge -q origin/main; printf "one\\nTwo, other\\nthree\\n" >a.txt; git commit -qam Merge';
  execFileSync('sh', ['-c', merge], { cwd: agent.run.repoPath, stdio: 'ignore' });
  agent.end('Spelled it out.');
  await world.until(issue, 'in_review');
  expect((await bundleOf(issue)).detail.mergeable).toBe(true);

  // Several in one repository, of which one was merged and one closed.
  const others = [];
  for (const name of ['c.txt', 'd.txt']) {
    const filed = await world.file(repository);
    const other = await world.agentOf(filed);
    other.write(name, 'new\n');
    other.end();
    others.push(await world.until(filed, 'in_review'));
  }
  github.mergePull(pull, 'squash', 'colleague');
  github.pulls.at(-1)!.state = 'closed';
  readCache(server.ctx).expire();
  await pollPullRequests(server.ctx);
  const found = await Promise.all([issue, ...others].map(world.read));
  expect(found.map(({ status }) => status)).toEqual(['done', 'in_review', 'cancelled']);

  github.pulls.at(-1)!.state = 'open';
  readCache(server.ctx).expire();
  await pollPullRequests(server.ctx);
  expect((await world.read(others[1]!)).status).toBe('in_review');

  // Closed while its issue waits for something else, it is found so once.
  github.pulls.at(-1)!.state = 'closed';
  updateIssue(server.ctx.db, others[1]!.id, { status: 'queued' });
  readCache(server.ctx).expire();
  await pollPullRequests(server.ctx);
  readCache(server.ctx).expire();
  github.requests.length = 0;
  await pollPullRequests(server.ctx);
  expect(github.requests.filter(({ path }) => path.startsWith(`/repos/${repository}/`))).toHaveLength(1);
});

test('a merge elsewhere is noticed also while the issue waits for an answer or an agent works on it, and though another pull request is gone', async () => {
  const { github, server } = world;
  const { repository, issue: lost, pull } = await world.inReview();
  const waiting = [];
  for (const status of ['needs_input', 'queued', 'running'] as const) {
    const issue = await world.file(repository, { autoStart: false });
    updateIssue(server.ctx.db, issue.id, { status, pr_url: lost.prUrl });
    waiting.push(issue);
  }
  updateIssue(server.ctx.db, lost.id, { pr_url: `https://github.com/${repository}/pull/99` });
  github.mergePull(pull, 'squash', 'colleague');
  readCache(server.ctx).expire();
  await pollPullRequests(server.ctx);
  const found = await Promise.all([lost, ...waiting].map(world.read));
  expect(found.map(({ status }) => status)).toEqual(['in_review', 'done', 'done', 'done']);
});

test('an issue goes on after its repository was renamed on GitHub, or given to another owner', async () => {
  const { github, server, orgId } = world;
  const { repository, issue } = await world.inReview();
  for (const route of [
    'GET /repos/former/name',
    'GET /repos/former/name/*path',
    'POST /repos/former/name/*path',
    'PUT /repos/former/name/*path',
  ]) {
    github.route(route, ({ method, path, query }) => {
      const location = `${github.url}${path.replace('former/name', repository)}?${new URLSearchParams(query)}`;
      return new Reply(method === 'GET' ? 301 : 307, {}, { location });
    });
  }
  const repoUrl = 'https://github.com/former/name';
  updateIssue(server.ctx.db, issue.id, { repo_url: repoUrl });
  const owner = { origin: 'issue' as const, ownerId: issue.id, personId: world.owner.id };
  const again = { head: issue.branch!, base: 'main', title: 'Title', body: '', owner };
  expect(await pullRequestsOf(server.ctx, orgId, repoUrl).open(again)).toBe(issue.prUrl);
  const { detail, files } = await bundleOf(issue);
  expect([detail.state, files.length]).toEqual(['open', 1]);
  const merge = { method: 'squash', headSha: detail.headSha };
  expect((await world.act(issue, 'pull/merge', merge)).body).toMatchObject({ merged: true });
  expect((await world.read(issue)).status).toBe('done');
});

test('a repository keeps what the memory knows of it under a new name, until another one takes the old', async () => {
  const { github, owner, orgId } = world;
  const brain = (method: string, path: string, body?: object) => owner.call(method, `/brain/${orgId}${path}`, body);
  const [former, present] = ['team/before', world.repository()];
  const askAboutFormer = () => followRename(world.server.ctx, orgId, `https://github.com/${former}`);
  // Its first run, before the memory holds anything of it.
  await askAboutFormer();
  const note = { scope: 'repo', kind: 'note', title: 'Payouts', content: 'Failed payouts are retried three times.' };
  await brain('POST', '/memories', { ...note, repoUrl: `https://github.com/${former}` });
  const promptOf = async (repository: string) => {
    const agent = await world.agentOf(await world.file(repository));
    agent.fail('Enough');
    return agent.run.prompt;
  };
  const location = `${github.url}/repos/${present}`;
  const endRedirect = github.route(`GET /repos/${former}`, () => new Reply(301, {}, { location }));
  expect(await promptOf(present)).toContain('three times');
  const { repos } = (await brain('GET', '/overview')).body;
  expect(repos).toContainEqual(expect.objectContaining({ repoUrl: `https://github.com/${present}`, count: 1 }));

  // As for runs that still go by the old name.
  await askAboutFormer();
  endRedirect();
  github.createRepository(former, { 'a.txt': '' });
  readCache(world.server.ctx).expire();
  vi.setSystemTime(Date.now() + 5 * 60_000);
  await askAboutFormer();
  vi.useRealTimers();
  expect(await promptOf(former)).not.toContain('three times');
});

test('a renamed repository keeps one memory, also when GitHub was away at its first run and something was saved then', async () => {
  const { github, owner, orgId, server } = world;
  const [former, present] = [world.repository(), world.repository()];
  const addressOf = (fullName: string) => `https://github.com/${fullName}`;
  const save = (title: string, fullName: string) =>
    owner.call('POST', `/brain/${orgId}/memories`, {
      ...{ scope: 'repo', kind: 'note', title, content: `${title} are retried three times.` },
      repoUrl: addressOf(fullName),
    });
  await save('Payouts', former);
  const askAbout = async () => {
    readCache(server.ctx).expire();
    await followRename(server.ctx, orgId, addressOf(present));
  };
  const comeBack = github.route(`GET /repos/${former}`, () => new Reply(503, ''));
  await askAbout();
  await save('Refunds', present);
  comeBack();
  const location = `${github.url}/repos/${present}`;
  const endRedirect = github.route(`GET /repos/${former}`, () => new Reply(301, {}, { location }));
  vi.setSystemTime(Date.now() + 5 * 60_000);
  await askAbout();
  vi.useRealTimers();
  endRedirect();
  const { repos } = (await owner.call('GET', `/brain/${orgId}/overview`)).body;
  expect(repos).toContainEqual(expect.objectContaining({ repoUrl: addressOf(present), count: 2 }));
  expect(repos).not.toContainEqual(expect.objectContaining({ repoUrl: addressOf(former) }));
});

test('a repository that gets its former name back keeps what the memory knows of it', async () => {
  const { github, owner, orgId, server } = world;
  const [name, other] = [world.repository(), world.repository()];
  const addressOf = (fullName: string) => `https://github.com/${fullName}`;
  const note = { scope: 'repo', kind: 'note', title: 'Payouts', content: 'Failed payouts are retried three times.' };
  await owner.call('POST', `/brain/${orgId}/memories`, { ...note, repoUrl: addressOf(name) });
  for (const [from, to] of [
    [name, other],
    [other, name],
  ] as const) {
    const location = `${github.url}/repos/${to}`;
    const endRedirect = github.route(`GET /repos/${from}`, () => new Reply(301, {}, { location }));
    readCache(server.ctx).expire();
    await followRename(server.ctx, orgId, addressOf(to));
    endRedirect();
    const { repos } = (await owner.call('GET', `/brain/${orgId}/overview`)).body;
    expect(repos).toContainEqual(expect.objectContaining({ repoUrl: addressOf(to), count: 1 }));
  }
});

/** What the team's memory holds of an issue, each with its scope. */
async function notesOn({ id }: { id: string }): Promise<string[]> {
  const { body } = await world.owner.call('GET', `/brain/${world.orgId}/memories?status=active`);
  return (body.memories as MemoryItem[])
    .filter(({ evidenceRefs }) => evidenceRefs?.includes(`issue:${id}`))
    .map(({ scope, preview }) => `${scope} ${preview}`);
}

test('the team’s memory keeps what was merged, and nothing of work that came too late or of a closed pull request', async () => {
  const { github } = world;
  const { issue, pull } = await world.inReview();
  await world.act(issue, 'run-now');
  const agent = await world.agentOf(issue);
  agent.write('b.txt', 'new\n');
  await agent.call('plove_save_writeup', { markdown: 'Refunds wait in a queue now.' });
  github.mergePull(pull, 'squash', 'colleague');
  agent.end();
  await world.until(issue, 'done');
  const merged = /^repo .*: Pull request #1 was merged on GitHub\. Changed the second line\. Pull request: /;
  await vi.waitFor(async () => expect(await notesOn(issue)).toEqual([expect.stringMatching(merged)]));

  const other = await world.inReview();
  const changed = expect.stringMatching(/^issue .*: Changed the second line\./);
  await vi.waitFor(async () => expect(await notesOn(other.issue)).toEqual([changed]));
  other.pull.state = 'closed';
  await bundleOf(other.issue);
  expect((await world.read(other.issue)).status).toBe('cancelled');
  expect(await notesOn(other.issue)).toEqual([]);
});

test('an issue that was marked done follows its pull request: the merge, its revert, and the revert of that', async () => {
  const { github, server, owner, orgId } = world;
  const { repository, issue, pull } = await world.inReview();
  const changed = expect.stringMatching(/^issue .*: Changed the second line\./);
  await vi.waitFor(async () => expect(await notesOn(issue)).toEqual([changed]));
  // What a cancelled attempt wrote isn't in the pull request.
  await world.act(issue, 'run-now');
  await (await world.agentOf(issue)).call('plove_save_writeup', { markdown: 'Refunds wait in a queue now.' });
  await world.act(issue, 'cancel');
  await owner.call('PATCH', `/issues/${issue.id}`, { status: 'done' });
  const look = async () => {
    readCache(server.ctx).expire();
    await pollPullRequests(server.ctx);
    await pollReverts(server.ctx);
    const { events } = await world.read(issue);
    return events![0]!.kind;
  };
  expect(await look()).toBe('done');
  expect(await notesOn(issue)).toEqual([changed]);
  // Closed by mistake.
  pull.state = 'closed';
  expect(await look()).toBe('pull_request_closed');
  pull.state = 'open';
  await look();

  const inDigest = async () => {
    const { highlights }: AskDigest = (await owner.call('GET', `/ask-nuvra/${orgId}/digest`)).body;
    return highlights.flatMap(({ href, label }) => (href?.includes(issue.id) ? label : []));
  };
  const merged = expect.stringMatching(/^repo .* was merged.*\. Changed the second line\./);
  github.mergePull(pull, 'squash', 'colleague');
  expect(await look()).toBe('pull_request_merged');
  await vi.waitFor(async () => expect(await notesOn(issue)).toEqual([merged]));
  expect(await inDigest()).toEqual(['Issue done']);

  const revert = (number: number, reverts: number) => {
    const merge = { by: 'colleague', at: new Date().toISOString(), baseSha: '', headSha: '' };
    const body = `Reverts ${repository}#${reverts}`;
    github.pulls.push({ ...pull, number, title: 'Revert', body, state: 'closed', merge });
  };
  revert(2, pull.number);
  expect(await look()).toBe('pull_request_reverted');
  expect(await notesOn(issue)).toEqual([]);
  expect(await inDigest()).toEqual(['Reverted']);
  revert(3, 2);
  expect(await look()).toBe('pull_request_merged');
  await vi.waitFor(async () => expect(await notesOn(issue)).toEqual([merged]));
});

// Last, as the machines aren't there after a restart.
test('each person is told what came since they looked last, also after a restart', async () => {
  const { github, owner, member, server } = world;
  const { repository, issue } = await world.inReview();
  const look = async (person: TestPerson) => {
    const { detail, since } = await bundleOf(issue, person);
    await person.call('PUT', `/issues/${issue.id}/pull/look`, { headSha: detail.headSha });
    return since?.news;
  };
  expect(await look(owner)).toBeUndefined();
  const first = (await bundleOf(issue)).detail.headSha!;
  const commit = (name: string) => github.commitFiles(repository, issue.branch!, { [name]: 'new\n' }, `Add ${name}`);
  commit('b.txt');
  expect(await look(member)).toBeUndefined();
  commit('c.txt');
  await server.restart();
  expect(await look(owner)).toBe('new commits came: “Add b.txt”, “Add c.txt”');
  expect(await look(member)).toBe('new commits came: “Add c.txt”');
  expect(await look(owner)).toBeUndefined();
  // A page that was opened before goes on from where it began.
  const { body } = await owner.call('GET', `/issues/${issue.id}/pull?since=${first}`);
  expect(body.since).toEqual({ headSha: first, news: expect.stringContaining('b.txt') });
  github.git(repository, 'branch', '-f', issue.branch!, first);
  expect(await look(owner)).toBe('its commits were changed');
});

test('GitHub is asked once for a repository’s former names, also over a restart', async () => {
  const { github, owner, orgId, server } = world;
  const [known, fresh] = [world.repository(), world.repository()].map((name) => `https://github.com/${name}`);
  const save = (repoUrl?: string) =>
    owner.call('POST', `/brain/${orgId}/memories`, {
      scope: 'repo',
      kind: 'note',
      title: 'It',
      content: 'It',
      repoUrl,
    });
  const isAsked = async () => {
    github.requests.length = 0;
    await followRename(server.ctx, orgId, fresh!);
    return github.requests.length > 0;
  };
  await save(known);
  expect(await isAsked()).toBe(true);
  await save(fresh);
  await server.restart();
  expect(await isAsked()).toBe(false);
});
