import { existsSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { isFailure } from '../../../common/failure-codes';
import { commitFiles, gitHome, makeRemote, makeRepo, read, runGit, writeFiles } from '../testing/git-fixture';
import { WorkRoots } from '../work-roots';
import { runWorkspaceGitAction } from './git-actions';
import { finalizeGit, prepareRepo, saveLeftovers } from './repos';

const home = gitHome();
const TOKEN = 'gho_s3cret/+';
const repoUrl = 'https://github.com/team/app/';

/** GitHub's answer to "who is this token?". */
const github = createServer((request, response) => {
  const known = request.headers.authorization === `Bearer ${TOKEN}` && request.url === '/user';
  response.writeHead(known ? 200 : 401).end(JSON.stringify({ login: 'agent-owner', id: 7, name: null, email: null }));
});

let roots: WorkRoots;
let source: string;

beforeAll(async () => {
  await new Promise<void>((resolve) => github.listen(0, '127.0.0.1', resolve));
  vi.stubEnv('NUVRA_GITHUB_API', `http://127.0.0.1:${(github.address() as AddressInfo).port}`);
  mkdirSync(join(home.path, 'work'));
  roots = new WorkRoots([join(home.path, 'work')]);
  source = makeRepo(join(home.path, 'source'), { 'a.txt': 'a\n' });
  runGit(source, 'branch', 'develop');
  for (let at = 0; at < 60; at++) runGit(source, 'commit', '-q', '--allow-empty', '-m', `Step ${at}`);
  runGit(source, 'tag', 'v1');
  makeRemote(home.path, 'team/app', source);
  // As people have it who work on forks.
  runGit(source, 'config', '--global', 'clone.defaultRemoteName', 'upstream');
});
afterAll(() => {
  github.close();
});

describe('prepareRepo', () => {
  it('makes an empty workspace once', async () => {
    const { path } = await prepareRepo(roots, { dir: 'room/empty' });
    expect(path).toBe(join(home.path, 'work/room/empty'));
    writeFiles(path, { 'a.txt': '' });
    await prepareRepo(roots, { dir: 'room/empty' });
    expect(runGit(path, 'status', '--porcelain')).toBe('?? a.txt');
  });

  it('clones the latest commits on a branch of its own; the token stays out of the repository', async () => {
    const { path } = await prepareRepo(roots, { dir: 'app', repoUrl, token: TOKEN, branch: 'agent/one' });
    expect(runGit(path, 'log', '--format=%s').split('\n')).toHaveLength(50);
    expect(runGit(path, 'rev-parse', '--abbrev-ref', 'HEAD')).toBe('agent/one');
    expect(runGit(path, 'config', 'remote.origin.url')).toBe('https://github.com/team/app.git');
    expect(runGit(path, 'config', 'user.email')).toBe('7+agent-owner@users.noreply.github.com');
    expect(read(path, '.git/config')).not.toMatch(/s3cret/);
    // The whole history and the other branches are there when they are needed.
    await runWorkspaceGitAction({ repoPath: path, action: 'sync', branch: 'develop' });
    await runWorkspaceGitAction({ repoPath: path, action: 'pull' });
    expect(runGit(path, 'log', '--format=%s').split('\n')).toHaveLength(61);
  });

  it('keeps the commits of a branch that is there already', async () => {
    const request = { dir: 'again', repoUrl, branch: 'agent/two' };
    const { path } = await prepareRepo(roots, request);
    commitFiles(source, 'Newer', { 'b.txt': '' });
    runGit(source, 'push', '-q', 'https://github.com/team/app.git', 'main');
    await prepareRepo(roots, request);
    expect(runGit(path, 'log', '-1', '--format=%s')).toBe('Newer');
    commitFiles(path, 'Own work', { 'own.txt': '' });
    await prepareRepo(roots, { ...request, branch: 'agent/three' });
    await prepareRepo(roots, request);
    expect(runGit(path, 'log', '-2', '--format=%s')).toBe('Own work\nNewer');
  });

  it('starts from a tag, a commit, an empty repository and an empty workspace', async () => {
    const subject = async (dir: string, ref: string) => {
      const { path } = await prepareRepo(roots, { dir, repoUrl, ref, branch: 'agent' });
      return runGit(path, 'log', '-1', '--format=%s %D');
    };
    expect(await subject('tag', 'v1')).toBe('Step 59 HEAD -> agent, tag: v1');
    expect(await subject('commit', runGit(source, 'rev-parse', 'v1~3'))).toBe('Step 56 HEAD -> agent');
    await prepareRepo(roots, { dir: 'filled' });
    expect(await subject('filled', 'develop')).toMatch(/^Start HEAD -> agent/);

    await prepareRepo(roots, { dir: 'older', repoUrl, ref: 'v1' });
    runGit(source, 'tag', 'v2', 'v1~5');
    runGit(source, 'push', '-q', 'https://github.com/team/app.git', 'v2');
    expect(await subject('older', 'v2')).toBe('Step 54 HEAD -> agent');

    makeRemote(home.path, 'team/old', source);
    runGit(join(home.path, 'remotes/team/old.git'), 'branch', '-m', 'main', 'trunk');
    const withoutMain = { dir: 'trunk', repoUrl: 'https://github.com/team/old', branch: 'agent' };
    const trunk = await prepareRepo(roots, withoutMain);
    expect(runGit(trunk.path, 'rev-parse', '--is-shallow-repository', 'HEAD', 'origin/trunk')).toMatch(
      /^true\n(\w+)\n\1$/,
    );
    await prepareRepo(roots, withoutMain);

    runGit(home.path, 'init', '-q', '--bare', join(home.path, 'remotes/team/new.git'));
    const { path } = await prepareRepo(roots, { dir: 'new', repoUrl: 'https://github.com/team/new', branch: 'agent' });
    expect(runGit(path, 'symbolic-ref', 'HEAD')).toBe('refs/heads/agent');
  });

  it.each([
    [{ dir: '' }, 'Invalid workspace folder'],
    [{ dir: '/abs' }, 'Invalid workspace folder'],
    [{ dir: 'a//b' }, 'Invalid workspace folder'],
    [{ dir: 'a/../../b' }, 'Invalid workspace folder'],
    [{ dir: '.' }, 'Invalid workspace folder'],
    [{ dir: 'out/x' }, "The work folder is outside this machine's allowed folders"],
    [{ dir: 'x', repoUrl, ref: '--upload-pack=touch hacked' }, 'Invalid branch or tag name'],
    [{ dir: 'x', repoUrl, branch: '-f' }, 'Invalid branch or tag name'],
    [{ dir: 'x', repoUrl: 'ext::sh -c "touch hacked"' }, 'Invalid repository address'],
    [{ dir: 'x', repoUrl: '--upload-pack=touch' }, 'Invalid repository address'],
    [{ dir: 'x', repoUrl: '/etc' }, 'Invalid repository address'],
    [{ dir: 'x', repoUrl: 'ssh://-oProxyCommand=touch/x' }, 'Invalid repository address'],
  ])('refuses %o', async (request, sentence) => {
    if (!existsSync(join(home.path, 'work/out'))) symlinkSync(home.path, join(home.path, 'work/out'));
    await expect(prepareRepo(roots, request)).rejects.toThrow(sentence);
    expect(existsSync(join(home.path, 'work/x'))).toBe(false);
  });

  it("answers git's own words without the token", async () => {
    const request = { dir: 'failing', repoUrl: `https://localhost:1/${encodeURIComponent(TOKEN)}`, token: TOKEN };
    const failure = await prepareRepo(roots, request).catch((error: Error) => error.message);
    expect(failure).toMatch(/unable to access 'https:\/\/localhost:1\/\*\*\*/);
  });
});

describe('finalizeGit', () => {
  it('commits and pushes what is there, once', async () => {
    const { path } = await prepareRepo(roots, { dir: 'done', repoUrl, token: TOKEN, branch: 'agent/done' });
    const request = { repoPath: path, branch: 'agent/done', token: TOKEN };
    writeFiles(path, { '結果.txt': 'done' });
    expect(await finalizeGit(roots, request)).toMatchObject({ pushed: true, branch: 'agent/done' });
    expect(runGit(join(home.path, 'remotes/team/app.git'), 'log', '-1', '--format=%s %an', 'agent/done')).toBe(
      'Changes from Nuvra agent agent-owner',
    );
    expect(await finalizeGit(roots, request)).toMatchObject({ pushed: false, branch: 'agent/done' });
    // A base that GitHub doesn't know any more.
    const copy = { ...request, branch: 'agent/copy', base: 'renamed' };
    expect(await finalizeGit(roots, copy)).toMatchObject({ pushed: true });
    expect(read(path, '.git/config')).not.toMatch(/s3cret/);
  });

  it('delivers edits that a restart cut off on their way to the branch', async () => {
    const { path } = await prepareRepo(roots, { dir: 'cut', repoUrl, branch: 'agent/cut' });
    commitFiles(path, 'Own work', { 'own.txt': '' });
    runGit(path, 'checkout', '-q', 'main');
    writeFiles(path, { 'edit.txt': 'edit' });
    // The folder as it is between the checkout and the merge.
    const copy = join(home.path, 'work/cut-copy');
    const hook = `#!/bin/sh\n[ -e '${copy}' ] || cp -R '${path}' '${copy}'\n`;
    writeFileSync(join(path, '.git/hooks/post-checkout'), hook, { mode: 0o755 });
    await finalizeGit(roots, { repoPath: path, branch: 'agent/cut' });
    expect(existsSync(join(copy, 'edit.txt'))).toBe(false);
    // The restart came before the push.
    runGit(join(home.path, 'remotes/team/app.git'), 'update-ref', '-d', 'refs/heads/agent/cut');
    expect(await finalizeGit(roots, { repoPath: copy, branch: 'agent/cut' })).toMatchObject({ pushed: true });
    for (const folder of [path, copy]) {
      expect([read(folder, 'edit.txt'), existsSync(join(folder, 'own.txt'))]).toEqual(['edit', true]);
      expect(runGit(folder, 'branch', '--list', '*pending*')).toBe('');
    }
  });

  it('tells what another run of the agent mends from what only people can', async () => {
    const { path } = await prepareRepo(roots, { dir: 'refused', repoUrl, branch: 'agent/refused' });
    const refusal = (branch: string) => finalizeGit(roots, { repoPath: path, repoUrl, branch }).catch((error) => error);
    writeFiles(path, { 'a.txt': 'agent' });
    // GitHub has a branch “main”.
    expect([(await refusal('main/work')).message, isFailure(await refusal('main/work'), 'needs_run')]).toEqual([
      expect.stringMatching(/^Nothing was pushed: GitHub has a branch “main”/),
      false,
    ]);
    const remote = join(home.path, 'remotes/team/app.git');
    runGit(remote, 'branch', 'agent/refused', 'main');
    const clone = join(home.path, 'colleague');
    runGit(home.path, 'clone', '-q', '-b', 'agent/refused', repoUrl, clone);
    commitFiles(clone, 'Theirs', { 'a.txt': 'colleague' });
    runGit(clone, 'push', '-q');
    expect(await refusal('agent/refused')).toMatchObject({ code: 'needs_run' });
  });

  it('refuses folders outside the allowed ones', async () => {
    await expect(finalizeGit(roots, { repoPath: source, branch: 'main' })).rejects.toThrow(
      "That folder is outside this machine's allowed folders",
    );
    const { path } = await prepareRepo(roots, { dir: 'nothing' });
    expect(await finalizeGit(roots, { repoPath: path, branch: 'main' })).toEqual({ pushed: false, branch: 'main' });
  });
});

describe('saveLeftovers', () => {
  const remote = (...args: string[]) => runGit(join(home.path, 'remotes/team/app.git'), ...args);
  const save = (repoPath: string, name: string) =>
    saveLeftovers(roots, { repoPath, repoUrl, branch: 'agent', name, message: 'Kept', uncommitted: true });

  it.each([
    ['address', (path: string) => runGit(path, 'remote', 'remove', 'origin')],
    ['repository', (path: string) => rmSync(join(path, '.git'), { recursive: true })],
  ])('pushes the changes of a folder that lost its %s, and undoes nobody’s', async (lost, lose) => {
    const { path } = await prepareRepo(roots, { dir: `lost-${lost}`, repoUrl, branch: 'agent' });
    commitFiles(source, 'Newer', { [`${lost}.txt`]: 'theirs' });
    runGit(source, 'push', '-q', 'https://github.com/team/app.git', 'main');
    writeFiles(path, { 'edit.txt': 'edit' });
    lose(path);
    expect(await save(path, `kept-${lost}`)).toMatchObject({ branches: [{ branch: `kept-${lost}` }] });
    expect(remote('diff', '--name-status', `main...kept-${lost}`)).toBe('A\tedit.txt');
  });

  it('pushes what a worktree beside the folder holds', async () => {
    const { path } = await prepareRepo(roots, { dir: 'with-worktree', repoUrl, branch: 'agent' });
    runGit(path, 'worktree', 'add', '-q', '--detach', '../beside');
    writeFiles(join(path, '../beside'), { 'side.txt': 'side' });
    expect((await save(path, 'beside')).branches).toHaveLength(1);
    expect(remote('diff', '--name-status', 'main...beside')).toBe('A\tside.txt');
  });

  it('pushes what was changed in clones of other repositories, without their history', async () => {
    const { path } = await prepareRepo(roots, { dir: 'with-library', repoUrl, branch: 'agent' });
    makeRemote(
      home.path,
      'team/library',
      makeRepo(join(home.path, 'library'), { code: 'one\n', private: 'private\n' }),
    );
    const url = 'https://github.com/team/library';
    runGit(path, 'clone', '-q', url, 'whole');
    runGit(path, 'clone', '-q', '--depth', '1', url, 'latest');
    writeFiles(path, { 'whole/code': 'two\n' });
    commitFiles(join(path, 'latest'), 'Own', { new: 'new\n' });
    writeFileSync(join(path, '.git/index.lock'), '');
    const { branches } = await save(path, 'library');
    expect(branches.map(({ branch }) => remote('log', '--format=%s', '--name-only', branch))).toEqual([
      'Kept\n\nlatest.patch',
      'Kept\n\nwhole.patch',
    ]);
    const clean = join(home.path, 'clean');
    runGit(home.path, 'clone', '-q', url, clean);
    for (const { branch } of branches) {
      runGit(clean, 'fetch', '-q', 'https://github.com/team/app.git', branch);
      const [name] = runGit(clean, 'ls-tree', '--name-only', 'FETCH_HEAD').split('\n');
      runGit(clean, 'restore', '--source', 'FETCH_HEAD', '--', name!);
      expect(read(clean, name!)).not.toContain('private');
      runGit(clean, 'apply', name!);
    }
    expect([read(clean, 'code'), read(clean, 'new')]).toEqual(['two\n', 'new\n']);
  });
});
