import { codedError } from './coded-error';
import { refExists } from './commits';
import { gitChecked, gitIfAny, queryGit, TO_ITS_END } from './git';
import { assertGitBranchName } from './git-input';
import { assertNothingInProgress } from './git-progress';
import { hasUncommittedWork } from './git-status';

/** The branch that is checked out, or nothing. */
export async function currentBranch(folder: string): Promise<string> {
  return (await gitIfAny(folder, ['symbolic-ref', '--short', '-q', 'HEAD'])).trim();
}

/** How many commits only a checkout without a branch holds: git forgets them once something else is checked out. */
export async function commitsOnNoBranch(folder: string): Promise<number> {
  if ((await currentBranch(folder)) || !(await refExists(folder, 'HEAD'))) return 0;
  const named = ['--branches', '--tags', '--remotes'];
  return Number(await queryGit(folder, ['rev-list', '--count', 'HEAD', '--not', ...named]));
}

export async function checkout(folder: string, wanted: string): Promise<void> {
  const branch = assertGitBranchName(wanted);
  const onOrigin = `refs/remotes/origin/${branch}`;
  const [local, origin, other] = await Promise.all([
    refExists(folder, `refs/heads/${branch}`),
    refExists(folder, onOrigin),
    refExists(folder, `refs/remotes/${branch}`),
  ]);
  if (!local && !origin && !other) throw new Error('That branch is not in this repository');
  await assertNothingInProgress(folder, 'switching branches');
  if (await hasUncommittedWork(folder)) throw new Error('Commit or discard changes before switching branches');
  const lost = await commitsOnNoBranch(folder);
  if (lost > 0) {
    const them = lost === 1 ? 'the latest commit, which is' : `the latest ${lost} commits, which are`;
    throw codedError(`Create a branch first. Switching would lose ${them} on none.`, 'needs_branch');
  }
  const target = local || !origin ? [branch] : ['-b', branch, '--track', onOrigin];
  await gitChecked(folder, ['checkout', '--no-overwrite-ignore', ...target, '--'], TO_ITS_END);
}

export async function createBranch(folder: string, wanted: string): Promise<void> {
  const branch = assertGitBranchName(wanted);
  if ((await currentBranch(folder)) === branch) return;
  for (const place of ['heads', 'remotes/origin']) {
    if (await refExists(folder, `refs/${place}/${branch}`)) throw new Error('That branch already exists');
  }
  await assertNothingInProgress(folder, 'creating a branch');
  await gitChecked(folder, ['checkout', '-b', branch], TO_ITS_END);
}
