import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Attempt, playAttempts, START } from '../testing/attempts';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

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
};

test.each(Object.entries(ISSUES))('an agent that %s', (_, attempts) => playAttempts(world, attempts));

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
