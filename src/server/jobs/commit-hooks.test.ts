import { afterAll, beforeAll, expect, test } from 'vitest';
import { type DeliveryWorld, startDeliveryWorld } from '../testing/deliveries';

let world: DeliveryWorld;
beforeAll(async () => {
  world = await startDeliveryWorld();
});
afterAll(() => world.close());

/** What installing a repository's packages does where they check its commits. */
const hook = (name: string, text: string) => `cat > .git/hooks/${name} <<'END'
#!/bin/sh
${text}
END
chmod +x .git/hooks/${name}
`;
const LINT = hook(
  'commit-msg',
  `head -1 "$1" | grep -Eq '^(feat|fix): ' || { echo '✖ type may not be empty' >&2; exit 1; }`,
);
const NOISE = 'for line in $(seq 20000); do echo "check $line of many" >&2; done';

test.each<[string, string, string, string[]]>([
  ['leaves its work uncommitted', `${LINT}echo x > x`, "commit 'feat: add x'", ['feat: add x']],
  [
    'commits and leaves something over',
    `${LINT}echo x > x; commit 'feat: add x'; echo y > y`,
    '',
    ['feat: add x', 'feat: add x'],
  ],
  ['has a hook that says much', `${hook('pre-commit', NOISE)}echo x > x`, '', ['Issue']],
  [
    'leaves a conflict',
    `git checkout -qb other; echo x > x; commit x; git checkout -q -; echo y > x; commit y; git merge other || true`,
    `echo "$PROMPT" | grep -q 'left conflicts in x' && { echo x > x; commit both; }`,
    ['both', 'x', 'y'],
  ],
  [
    'makes a repository of its own',
    'mkdir app; cd app; git init -q; echo x > ../x; echo y > y; commit y',
    'rm -rf app/.git',
    ['Issue'],
  ],
])('the work of an agent that %s arrives at its first attempt', async (_, does, mends, subjects) => {
  const repository = world.repository();
  const issue = await world.attempt(repository, does, undefined, mends);
  expect([issue.status, issue.error ?? '', issue.attempt]).toEqual(['in_review', '', 1]);
  const log = world.github.git(repository, 'log', '--format=%s', `main..${issue.branch}`);
  expect(log.trim().replace(issue.title, 'Issue').split('\n').sort()).toEqual(subjects);
  expect(world.filesOn(repository, issue.branch!)).toMatchObject({ x: 'x\n' });
});

test('work that no hook lets through is finished all the same, and people and the next attempt read why', async () => {
  const repository = world.repository();
  const refuses = hook('pre-commit', `${NOISE}\necho 'Connection refused: no test database' >&2\nexit 1`);
  const issue = await world.attempt(repository, `${refuses}echo x > x`);
  expect(issue.status).toBe('failed');
  expect(issue.error).toMatch(/^The agent has finished, but git or a hook .* refused to commit its work/);
  expect(issue.error).toMatch(/check 1 of many.* … .*Connection refused: no test database$/s);
  expect(issue.error!.length).toBeLessThan(7000);
  const again = await world.attempt(issue, 'rm .git/hooks/pre-commit; printf %s "$PROMPT" > prompt; cat x');
  expect([again.status, world.filesOn(repository, again.branch!)]).toEqual([
    'in_review',
    expect.objectContaining({ x: 'x\n', prompt: expect.stringContaining('no test database') }),
  ]);
});

test('where the agent breaks off before it has committed, people read that its work is finished', async () => {
  const { status, error } = await world.attempt(world.repository(), `${LINT}echo x > x`, undefined, 'false');
  expect([status, error]).toEqual(['failed', expect.stringMatching(/^The agent had finished.* The script failed\.$/)]);
});

test('finished work that its agent couldn’t mend either is named when the issue goes on elsewhere', async () => {
  const work = 'echo x > x; commit x; git worktree add -q ../more; cd ../more; echo y > y; commit y';
  const issue = await world.attempt(world.repository(), work, undefined, 'false');
  expect(issue.error).toMatch(/^The agent had finished/);
  await world.attempt(issue, 'echo z > z', null);
  const named = async () => (await world.read(issue)).events!.filter(({ kind }) => kind === 'folder_stays');
  await expect.poll(named).toHaveLength(1);
});
