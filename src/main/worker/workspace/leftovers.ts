import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkerRequests } from '../../../common/worker';
import { currentBranch } from './branches';
import { identityOptions } from './commit-identity';
import { commitAt, countCommits } from './commits';
import { gitChecked, gitIfAny, gitSoFar, queryGit, TO_ITS_END, WITH_HOOK } from './git';
import { dropOldPointers, findInnerWork, stageEverything } from './inner-repositories';
import { type Checkout, followGithub } from './own-branch';

type Leftover = WorkerRequests['worker:push-leftovers']['result']['branches'][number];

/** What a folder that is about to be removed has alone: each of its branches and stashes, and other repositories in it. */
export async function pushLeftovers(
  checkout: Checkout,
  { branch, name, message, uncommitted }: WorkerRequests['worker:push-leftovers']['payload'],
): Promise<Leftover[]> {
  const { folder, signIn, author } = checkout;
  const address = (await queryGit(folder, ['config', '--get', 'remote.origin.url'])).trim();
  const commit = ['commit', '-q', '--no-verify', '-m', message];
  const pushed: Leftover[] = [];

  async function push(from: string, sha: string): Promise<void> {
    const target = pushed.length === 0 ? name : `${name}-${pushed.length + 1}`;
    // Hooks judge what is to be delivered, and this is only to be kept.
    const args = ['push', '--no-verify', address, `${sha}:refs/heads/${target}`];
    await gitChecked(from, [...signIn, ...args], WITH_HOOK);
    pushed.push({ branch: target, sha });
  }

  async function pushAll(from: string): Promise<void> {
    const isOuter = from === folder;
    await dropOldPointers(from);
    const inner = (await findInnerWork(from)).map(({ path }) => join(from, path));
    if (uncommitted || !isOuter) {
      await stageEverything(from);
      const isChanged = (await queryGit(from, ['diff', '--cached', '--name-only'])).trim() !== '';
      if (isChanged) await gitChecked(from, [...identityOptions(author), ...commit], TO_ITS_END);
    }
    // What was taken out of the branch on GitHub stays out.
    if (isOuter && (await currentBranch(from)) === branch) await followGithub(checkout, branch, false).catch(() => {});
    const known = await gitSoFar(from, ['log', '-g', '--format=%H', `refs/remotes/origin/${branch}`, '--']);
    const done = ['--not', '--remotes', ...known.split('\n').filter(Boolean)];
    for (const { sha } of pushed) if (await commitAt(from, sha)) done.push(sha);
    for (const tip of await readTips(from)) {
      if ((await countCommits(from, tip, ...done)) === 0) continue;
      await push(from, tip);
      done.push(tip);
    }
    for (const each of inner) if (existsSync(join(each, '.git'))) await pushAll(each);
  }

  await pushAll(folder);
  return pushed;
}

/** The last commits of what is checked out, of every branch and of every stash. */
async function readTips(folder: string): Promise<string[]> {
  const head = await commitAt(folder, 'HEAD');
  const branches = await queryGit(folder, ['for-each-ref', '--format=%(objectname)', 'refs/heads']);
  const stashes = (await gitIfAny(folder, ['rev-parse', '-q', '--verify', 'refs/stash']))
    ? await queryGit(folder, ['log', '-g', '--format=%H', 'refs/stash', '--'])
    : '';
  return [...new Set([head, ...`${branches}\n${stashes}`.split('\n')].filter(Boolean))];
}
