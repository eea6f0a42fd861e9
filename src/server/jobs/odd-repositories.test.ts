import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Issue } from '../../common/issues';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

const START = { 'a.txt': 'one\ntwo\nthree\n' };

interface Attempt {
  /** What the agent does in its folder. */
  does: string;
  /** Why nothing was delivered. Without it the issue is in review. */
  error?: RegExp;
  /** What the branch on GitHub has beside the files of the base; none where there is no such branch. */
  has?: Record<string, string>;
  /** What no commit of the branch may have. */
  never?: string;
  /** What the issue says of what was left out. */
  notes?: RegExp;
  /** What others have done on GitHub before. */
  meanwhile?: (repository: string, branch: string) => void;
  /** What the agent has printed. */
  prints?: string;
}

/** Somebody else's forced push to the agent's branch. */
const rewrite = (repository: string, branch: string, ...commands: string[][]) =>
  world.github.changeBranch(repository, branch, (git) => {
    for (const command of commands) git(...command);
    git('push', '-q', '--force', 'origin', `HEAD:refs/heads/${branch}`);
  });

/** For the agent's script: `theirs COMMANDS` has somebody else change its branch on GitHub while it works. */
const THEIRS = `own=$(git branch --show-current)
theirs() { them=$(mktemp -d); git clone -qb "$own" "$(git config remote.origin.url)" "$them"; (cd "$them"; eval "$1"); rm -rf "$them"; }
export GIT_COMMITTER_NAME=Agent GIT_COMMITTER_EMAIL=agent@example.com
`;
/** What a colleague is making, on a branch of their own. */
const feature = (repository: string) => world.github.commitFiles(repository, 'feature', { theirs: 'theirs\n' });

/** Has GitHub's repository run a hook. */
const hook = (repository: string, name: string, text: string) =>
  writeFileSync(join(world.github.barePath(repository), 'hooks', name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });

const ISSUES: Record<string, Attempt[]> = {
  'edits on the default branch': [{ does: 'git checkout -q main; echo x > x', has: { x: 'x\n' } }],
  'commits on another branch, and goes on where it left off': [
    { does: 'git checkout -q -b other; echo x > x; commit x; false', error: /script failed/ },
    { does: 'ls; git rm -q x; echo y > y', prints: 'a.txt\nx\n', has: { y: 'y\n' } },
    { does: 'git checkout -q main; echo z > z', has: { y: 'y\n', z: 'z\n' } },
  ],
  'commits on no branch, and leaves something uncommitted': [
    { does: 'git checkout -q --detach; echo x > x; commit x; echo y > y', has: { x: 'x\n', y: 'y\n' } },
  ],
  'goes back to the base after its commits': [
    { does: 'echo x > x; commit x; git checkout -q main', has: { x: 'x\n' } },
  ],
  'makes a repository in a subfolder, and mends that': [
    { does: 'git init -q lib; cd lib; echo x > x; commit x', error: /pointer to “lib” \(a repository of its own\)/ },
    { does: 'rm -rf lib/.git', has: { 'lib/x': 'x\n' } },
  ],
  'commits the pointer to a repository that it has cloned': [
    {
      does: 'git clone -q https://github.com/team/library deep/lib; commit lib',
      error: /pointer to “deep\/lib” \(a repository/,
    },
    { does: 'rm -rf deep/lib/.git', has: { 'deep/lib/code': 'code\n' } },
  ],
  'commits in a submodule, which nobody else has': [
    {
      does: 'git submodule -q add https://github.com/team/library part; commit part; cd part; echo x > x; commit x; cd ..; commit part',
      error: /pointer to “part” \(a submodule/,
    },
    { does: 'cd part; echo y > y; git checkout -q HEAD~1 -- .', error: /pointer to “part” \(a submodule/ },
    {
      does: 'cd part; git reset -q --hard origin/main; git clean -fdq',
      has: { '.gitmodules': expect.any(String), part: 'commit' },
    },
  ],
  'leaves a worktree whose work it has merged': [
    {
      does: 'git worktree add -q -b side side; cd side; echo x > x; commit x; cd ..; git merge -q side',
      has: { x: 'x\n' },
    },
  ],
  'had a password that a reviewer took out with a forced push': [
    { does: 'echo x > x; echo secret > password', has: { x: 'x\n', password: 'secret\n' } },
    {
      meanwhile: (repository, branch) =>
        rewrite(repository, branch, ['rm', '-q', 'password'], ['commit', '-q', '--amend', '-m', 'Without']),
      does: 'ls; echo y > y',
      prints: 'a.txt\nx\n',
      has: { x: 'x\n', y: 'y\n' },
    },
    { does: 'echo z > z; commit z; false', error: /script failed/ },
    {
      // Now its last commit was pushed and is gone, and one that wasn't pushed came after it.
      meanwhile: (repository, branch) => rewrite(repository, branch, ['reset', '-q', '--hard', 'HEAD~1']),
      does: 'ls',
      prints: 'a.txt\nx\nz\n',
      has: { x: 'x\n', z: 'z\n' },
    },
  ],
  'gets a colleague’s commit while it has some that were never pushed': [
    { does: 'echo x > x', has: { x: 'x\n' } },
    { does: 'echo y > y; commit y; false', error: /script failed/ },
    {
      meanwhile: (repository, branch) => world.github.commitFiles(repository, branch, { theirs: 'theirs\n' }),
      does: 'ls; echo z > z',
      prints: 'a.txt\ntheirs\nx\ny\n',
      has: { x: 'x\n', y: 'y\n', z: 'z\n', theirs: 'theirs\n' },
    },
  ],
  'amends, and then drops, what it has pushed': [
    { does: 'echo x > x; commit x; echo y > y; commit y', has: { x: 'x\n', y: 'y\n' } },
    { does: 'echo z > y; git add y; git commit -q --amend -m z', has: { x: 'x\n', y: 'z\n' } },
    { does: 'git reset -q --hard HEAD^1~1', has: { x: 'x\n' } },
    { does: 'git reset -q --hard origin/main; echo new > new', has: { new: 'new\n' } },
  ],
  'gives up a pull after a colleague has pushed to its branch': [
    { does: 'echo x > x', has: { x: 'x\n' } },
    {
      does: `${THEIRS}theirs 'echo theirs > x; commit theirs; git push -q'
echo mine > x; commit mine; git pull -q --rebase; git rebase --abort`,
      error: /has commits on GitHub that the agent’s checkout lacks/,
      has: { x: 'theirs\n' },
    },
  ],
  'works on while a colleague pushes to its branch': [
    { does: 'echo x > x', has: { x: 'x\n' } },
    {
      does: `${THEIRS}theirs 'echo theirs > theirs; commit theirs; git push -q'
echo y > y`,
      has: { x: 'x\n', y: 'y\n', theirs: 'theirs\n' },
    },
  ],
  'changes nothing while a colleague does': [
    { does: 'echo x > x', has: { x: 'x\n' } },
    {
      does: `${THEIRS}theirs 'echo theirs > y; commit theirs; git push -q'`,
      notes: /changed nothing this time/,
      has: { x: 'x\n', y: 'theirs\n' },
    },
  ],
  'merges what a reviewer is taking out meanwhile': [
    { does: 'echo x > x; echo secret > password', has: { x: 'x\n', password: 'secret\n' } },
    {
      does: `${THEIRS}theirs 'git rm -q password; git commit -q --amend -m Without; git push -qf'
echo y > y; commit y; git pull -q --no-rebase --no-edit; echo z > z; ls`,
      prints: 'password\nx\ny\nz\n',
      has: { x: 'x\n', y: 'y\n', z: 'z\n' },
      never: 'password',
    },
  ],
  'only looks at what a colleague is making': [
    { meanwhile: feature, does: 'git fetch -q; git checkout -q feature', error: /changed nothing/ },
    { does: 'git checkout -q feature; echo x > x', has: { x: 'x\n' } },
    {
      does: 'git checkout -q --detach origin/feature; echo more >> theirs',
      has: { x: 'x\n', theirs: 'theirs\nmore\n' },
    },
  ],
  'pushes by itself, also to a branch of another name': [
    { does: 'echo x > x; commit x; git push -q origin HEAD', has: { x: 'x\n' } },
    { does: 'git checkout -q -b feature; echo y > y; commit y; git push -q origin HEAD', has: { x: 'x\n', y: 'y\n' } },
  ],
  'removes its repository, and goes on': [
    { does: 'echo x > x', has: { x: 'x\n' } },
    { does: 'rm -rf .git; echo y > y', has: { x: 'x\n', y: 'y\n' } },
    { does: 'rm -rf .git; echo z > z; rm x; false', error: /script failed/ },
    { does: 'ls', prints: 'a.txt\ny\nz\n', has: { y: 'y\n', z: 'z\n' } },
  ],
  'leaves its repository in disorder': [
    {
      does: `echo x > x; commit x; echo 1 > a.txt; git stash -q; echo y > y
git config commit.gpgsign true; git remote set-url origin https://github.com/team/library
touch -d '2 minutes ago' .git/index.lock`,
      has: { x: 'x\n', y: 'y\n' },
      notes: /in a stash wasn’t pushed: “WIP on/,
    },
    { does: 'git remote remove origin; echo z > z', has: { x: 'x\n', y: 'y\n', z: 'z\n' } },
  ],
  'works in a worktree beside its folder': [
    {
      does: 'git worktree add -q -b side ../side; cd ../side; echo x > x',
      error: /lacks what is in “..\/side” \(a worktree/,
    },
    { does: 'cd ../side; commit x; cd -; git merge -q side', has: { x: 'x\n' } },
  ],
  'builds a submodule': [
    {
      does: 'git submodule -q add https://github.com/team/library part; echo built > part/code.o',
      has: { '.gitmodules': expect.any(String), part: 'commit' },
      notes: /“part\/code.o”/,
    },
  ],
  'has a file that git ignores, which a colleague commits': [
    { does: 'echo .env > .gitignore; echo mine > .env', has: { '.gitignore': '.env\n' } },
    {
      meanwhile: (repository, branch) =>
        world.github.changeBranch(repository, branch, (git, folder) => {
          writeFileSync(join(folder, '.env'), 'theirs\n');
          git('add', '-f', '.env');
          git('commit', '-q', '-m', 'Settings');
        }),
      does: 'cat .env',
      prints: 'mine\n',
      error: /“.env” would be overwritten/,
      has: { '.gitignore': '.env\n', '.env': 'theirs\n' },
    },
  ],
  'is refused by GitHub': [
    {
      meanwhile: (repository) => hook(repository, 'pre-receive', 'echo Protected >&2; exit 1'),
      does: 'echo x > x',
      error: /Protected/,
    },
    { meanwhile: (repository) => hook(repository, 'pre-receive', ''), does: '', has: { x: 'x\n' } },
  ],
  'pushes well, and GitHub has nothing of it': [
    {
      meanwhile: (repository) =>
        hook(repository, 'post-receive', 'while read old new ref; do git update-ref -d "$ref"; done'),
      does: 'echo x > x',
      error: /GitHub’s branch doesn’t have/,
    },
  ],
  'hides edits from git': [
    {
      does: `git update-index --assume-unchanged a.txt; echo mine > a.txt; echo x > x; echo y > y; commit y
git update-index --skip-worktree y; echo more > y`,
      has: { x: 'x\n', y: 'y\n' },
      notes: /told to overlook weren’t pushed: “a.txt”, “y”\.$/,
    },
  ],
  'only has commits that change nothing, until it does more': [
    {
      does: 'echo x > x; commit x; git rm -q x; commit back; git commit -q --allow-empty -m empty',
      error: /changed nothing/,
      has: {},
    },
    { does: 'echo x > x', has: { x: 'x\n' } },
    // Its pull request is there.
    { does: 'git rm -q x', has: {} },
  ],
  'leaves a branch whose name keeps its own out': [
    { does: 'git branch -m nuvra; echo x > x; commit x; false', error: /script failed/ },
    { does: 'ls; git branch -m nuvra; echo y > y', prints: 'x\n', has: { x: 'x\n', y: 'y\n' } },
    { does: 'git branch -m "$(git branch --show-current)/more"; echo z > z', has: { x: 'x\n', y: 'y\n', z: 'z\n' } },
  ],
  'has pushed a branch whose name keeps its own out': [
    {
      does: 'git branch -m nuvra; echo x > x; commit x; git push -q origin nuvra',
      error: /GitHub has a branch “nuvra”.* Rename or delete/,
    },
    {
      meanwhile: (repository) => world.github.git(repository, 'update-ref', '-d', 'refs/heads/nuvra'),
      does: '',
      has: { x: 'x\n' },
    },
  ],
  'changes nothing on the way through other branches': [
    { does: 'git checkout -q -b other; git checkout -q --detach', error: /changed nothing/ },
  ],
};

test.each(Object.entries(ISSUES))('an agent that %s', async (_, attempts) => {
  const { github } = world;
  if (!github.hasGit('team/library')) github.createRepository('team/library', { code: 'code\n' });
  const repository = world.repository();
  let issue: Issue | undefined;
  for (const { does, error, has, meanwhile, prints, never, notes } of attempts) {
    meanwhile?.(repository, issue?.branch ?? '');
    // One whose work is in review stays there when a further attempt fails.
    const failed = issue?.status === 'in_review' ? 'in_review' : 'failed';
    issue = await world.attempt(issue ?? repository, does);
    expect([issue.status, issue.error ?? ''], world.printed()).toEqual(
      error ? [failed, expect.stringMatching(error)] : ['in_review', ''],
    );
    if (prints !== undefined) expect(world.printed()).toContain(prints);
    if (has) expect(world.filesOn(repository, issue.branch!)).toEqual({ ...START, ...has });
    else if (!error?.source.includes('script')) expect(github.headOf(repository, issue.branch!)).toBe('');
    if (never) expect(github.git(repository, 'rev-list', issue.branch!, '--', never)).toBe('');
    if (notes) expect(issue.events).toContainEqual(expect.objectContaining({ message: expect.stringMatching(notes) }));
    // Nothing else was pushed anywhere.
    expect(world.filesOn(repository, 'main')).toEqual(START);
    expect(world.branchesOf(repository).filter((name) => name !== 'feature').length).toBeLessThanOrEqual(2);
    expect(world.branchesOf('team/library')).toEqual(['main']);
  }
});

test.each(['on a machine', 'on the server'])(
  'a restart in the middle of a push %s delivers the work once',
  async (where) => {
    const repository = world.repository();
    const pushing = join(world.home.path, `pushing ${where}`);
    hook(repository, 'pre-receive', `touch '${pushing}'; sleep 3`);
    world.play('echo x > x');
    const filed = await world.file(repository, { machineId: where === 'on a machine' ? world.desk.id : null });
    await vi.waitUntil(() => existsSync(pushing));
    await world.server.restart();
    const { branch, events } = await world.until(filed, 'in_review');
    expect(world.filesOn(repository, branch!)).toEqual({ ...START, x: 'x\n' });
    const kinds = events!.map(({ kind }) => kind);
    expect(kinds.filter((kind) => kind === 'branch_pushed' || kind === 'pull_request_opened')).toHaveLength(2);
  },
);
