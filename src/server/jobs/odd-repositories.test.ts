import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Attempt, playAttempts } from '../testing/attempts';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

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
  'amends, and then drops, what it has pushed': [
    { does: 'echo x > x; commit x; echo y > y; commit y', has: { x: 'x\n', y: 'y\n' } },
    { does: 'echo z > y; git add y; git commit -q --amend -m z', has: { x: 'x\n', y: 'z\n' } },
    { does: 'git reset -q --hard HEAD^1~1', has: { x: 'x\n' } },
    { does: 'git reset -q --hard origin/main; echo new > new', has: { new: 'new\n' } },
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
  'changes nothing on the way through other branches': [
    { does: 'git checkout -q -b other; git checkout -q --detach', error: /changed nothing/ },
  ],
};

test.each(Object.entries(ISSUES))('an agent that %s', (_, attempts) => playAttempts(world, attempts));
