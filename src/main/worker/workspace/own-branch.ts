import { currentBranch } from './branches';
import { type CommitIdentity, identityOptions } from './commit-identity';
import { commitAt, contains, countCommits } from './commits';
import { gitChecked, gitIfAny, queryGit, TO_ITS_END, WITH_HOOK } from './git';

// An agent's work belongs on its own branch, wherever the agent has left it: on another branch, on none, or behind what
// others have made of its branch on GitHub. Nothing here forces a push or drops a commit that only this folder has.

const REMOTE = { timeout: 300_000 };
const WHOLE_HISTORY = { timeout: 600_000 };

export interface Checkout {
  folder: string;
  /** Options for git that sign it in. */
  signIn: string[];
  author: CommitIdentity;
}

const onGithub = (branch: string) => `refs/remotes/origin/${branch}`;
const pendingRef = (branch: string, commit = '') => `refs/heads/${branch}-pending-${commit}`;

/** The commit of a branch on GitHub; empty where there is none. */
export async function headOnGithub({ folder, signIn }: Checkout, branch: string): Promise<string> {
  const ref = `refs/heads/${branch}`;
  const lines = (await gitChecked(folder, [...signIn, 'ls-remote', 'origin', ref], REMOTE)).split('\n');
  return lines.find((line) => line.endsWith(`\t${ref}`))?.split('\t')[0] ?? '';
}

/** Answers the branch's commit on GitHub; empty where there is none. */
async function fetchBranch(checkout: Checkout, branch: string): Promise<string> {
  const { folder, signIn } = checkout;
  const head = await headOnGithub(checkout, branch);
  if (!head || head === (await commitAt(folder, onGithub(branch)))) return head;
  await gitChecked(folder, [...signIn, 'fetch', 'origin', `+refs/heads/${branch}:${onGithub(branch)}`], REMOTE);
  return commitAt(folder, onGithub(branch));
}

/** Commits are related only as far as the clone knows its history. */
export async function fetchWholeHistory({ folder, signIn }: Pick<Checkout, 'folder' | 'signIn'>): Promise<void> {
  if ((await queryGit(folder, ['rev-parse', '--is-shallow-repository'])).trim() !== 'true') return;
  await gitChecked(folder, [...signIn, 'fetch', '--unshallow', 'origin'], WHOLE_HISTORY);
}

/** Merges a commit, or leaves everything as it was and throws. */
async function merge(checkout: Checkout, commit: string, what: string): Promise<void> {
  const { folder, author } = checkout;
  if (!(await gitIfAny(folder, ['merge-base', 'HEAD', commit]))) await fetchWholeHistory(checkout);
  const options = ['--ff', '--commit', '--no-squash', '--no-edit', '-q', '-m', `Merge ${what}`];
  try {
    await gitChecked(folder, [...identityOptions(author), 'merge', ...options, commit], WITH_HOOK);
  } catch (error) {
    await gitChecked(folder, ['merge', '--abort'], TO_ITS_END).catch(() => {});
    throw error;
  }
}

/** Makes the commits after `from` anew on top of another one, or leaves everything as it was and throws. */
async function replay({ folder, author }: Checkout, from: string, onto: string): Promise<void> {
  const command = ['rebase', '-q', '--rebase-merges', '--no-autostash', '--onto', onto, from];
  try {
    await gitChecked(folder, [...identityOptions(author), ...command], TO_ITS_END);
  } catch (error) {
    await gitChecked(folder, ['rebase', '--abort'], TO_ITS_END).catch(() => {});
    throw error;
  }
}

/**
 * Checks out the branch with everything that the folder holds, committed or not. The branch that it was on stays where
 * it is. `commit` commits what isn't yet, for where both have to be merged.
 */
export async function bringOnto(checkout: Checkout, branch: string, commit: () => Promise<unknown>): Promise<void> {
  await moveOnto(checkout, branch, commit);
  await mergePending(checkout, branch, commit);
}

/** Merges what was on its way to the branch when a restart cut that off. */
async function mergePending(checkout: Checkout, branch: string, commit: () => Promise<unknown>): Promise<void> {
  const { folder } = checkout;
  const refs = await queryGit(folder, ['for-each-ref', '--format=%(refname)', `${pendingRef(branch)}*`]);
  if (refs.trim()) await commit();
  for (const ref of refs.split('\n').filter(Boolean)) {
    const name = ref.replace('refs/heads/', '');
    await merge(checkout, ref, 'the work that a restart cut off').catch((error: Error) => {
      throw new Error(`Nothing was pushed: ${name} has to be merged into ${branch} first. ${error.message}`);
    });
    await gitChecked(folder, ['update-ref', '-d', ref]);
  }
}

async function moveOnto(checkout: Checkout, branch: string, commit: () => Promise<unknown>): Promise<void> {
  const { folder } = checkout;
  const from = await currentBranch(folder);
  if (from === branch) return;
  const ref = `refs/heads/${branch}`;
  const pointTo = (name: string, head: string) =>
    gitChecked(
      folder,
      name ? ['symbolic-ref', 'HEAD', `refs/heads/${name}`] : ['update-ref', '--no-deref', 'HEAD', head],
    );
  const head = await commitAt(folder, 'HEAD');
  const known = (await commitAt(folder, ref)) || (await commitAt(folder, onGithub(branch)));
  if (!head || !known || (await contains(folder, head, known))) {
    // Files, index and an unfinished merge stay as they are.
    if (head) await gitChecked(folder, ['update-ref', ref, head]);
    return void (await pointTo(branch, head));
  }

  await pointTo('', head);
  let work = '';
  try {
    await commit();
    work = await commitAt(folder, 'HEAD');
    const hasWork = (await countCommits(folder, work, '--not', '--remotes', known)) > 0;
    // From the checkout to the end of the merge nothing else holds the commit, and a restart may come between.
    if (hasWork) await gitChecked(folder, ['update-ref', pendingRef(branch, work), work]);
    await gitChecked(folder, ['update-ref', ref, known]);
    await gitChecked(folder, ['checkout', '-q', branch, '--'], TO_ITS_END);
    if (hasWork) {
      await merge(checkout, work, from ? `the work on ${from}` : 'the work on no branch');
      await gitChecked(folder, ['update-ref', '-d', pendingRef(branch, work)]);
    }
  } catch (error) {
    if (work) await gitChecked(folder, ['checkout', '-q', '--detach', work, '--'], TO_ITS_END);
    await pointTo(from, head);
    if (work) await gitChecked(folder, ['update-ref', '-d', pendingRef(branch, work)]);
    const where = from ? `on ${from}` : 'on no branch';
    throw new Error(
      `Nothing was pushed: the agent worked ${where}, and that can’t be brought onto ${branch}. ${(error as Error).message}`,
    );
  }
}

/** Whether the folder was ever at a commit. */
const wasHere = async (folder: string, commit: string) =>
  (await queryGit(folder, ['log', '-g', '--format=%H', 'HEAD', '--'])).split('\n').includes(commit);

/**
 * Takes over what became of the branch on GitHub. What somebody has taken out there with a forced push stays out: only
 * commits that were never pushed are made anew on top. Others' commits are merged where `merges` says so and that goes without conflicts. Answers the
 * branch's commit on GitHub; empty where there is none.
 */
export async function followGithub(checkout: Checkout, branch: string, merges: boolean): Promise<string> {
  const { folder } = checkout;
  const head = await fetchBranch(checkout, branch);
  if (!head) return '';
  // The latest commit here that GitHub's branch has ever ended with.
  const pushed = (await gitIfAny(folder, ['merge-base', '--fork-point', onGithub(branch), 'HEAD'])).trim();
  const isRewritten = pushed !== '' && !(await contains(folder, onGithub(branch), pushed));
  if (!isRewritten && (await contains(folder, 'HEAD', head))) return head;
  if (!isRewritten && (await wasHere(folder, head))) {
    // The agent has amended, rebased or dropped what it had pushed. Without force that takes a merge that changes nothing.
    const message = `Replace what was pushed of ${branch} before`;
    const command = ['merge', '-q', '-s', 'ours', '-m', message, head];
    await gitChecked(folder, [...identityOptions(checkout.author), ...command], WITH_HOOK);
  } else if ((await countCommits(folder, 'HEAD', '--not', pushed || onGithub(branch))) === 0) {
    await gitChecked(folder, ['reset', '-q', '--keep', onGithub(branch)], TO_ITS_END);
  } else if (isRewritten) {
    await replay(checkout, pushed, onGithub(branch)).catch(() => {
      throw new Error(
        `Nothing was pushed: somebody has rewritten ${branch} on GitHub, and the agent’s new commits don’t fit on that.`,
      );
    });
  } else if (merges) {
    await merge(checkout, onGithub(branch), `what GitHub has of ${branch}`).catch(() => {});
  }
  return head;
}

/**
 * Goes on from the base on another branch, where the work up to `commit` went into that as one new commit: the old ones
 * would conflict with it. What came since and doesn't fit on the base stays on the old commits. False where nothing of
 * that has happened.
 */
export async function startAgain(
  checkout: Checkout,
  { base, commit, branch }: { base: string; commit: string; branch: string },
): Promise<boolean> {
  const { folder, signIn } = checkout;
  await fetchWholeHistory(checkout);
  if (!(await fetchBranch(checkout, base)) || (await contains(folder, 'HEAD', onGithub(base)))) return false;
  if (!(await commitAt(folder, commit))) {
    await gitChecked(folder, [...signIn, 'fetch', 'origin', commit], REMOTE).catch(() => {});
  }
  const mergeBase = async (other: string) => (await gitIfAny(folder, ['merge-base', 'HEAD', other])).trim();
  const merged = (await commitAt(folder, commit)) && (await mergeBase(commit));
  if (!merged || (await contains(folder, onGithub(base), merged))) return false;

  await bringOnto(checkout, branch, async () => {});
  if ((await countCommits(folder, 'HEAD', '--not', merged, onGithub(base))) === 0) {
    await gitChecked(folder, ['reset', '-q', '--keep', onGithub(base)], TO_ITS_END);
  } else if ((await countCommits(folder, '--merges', 'HEAD', '--not', merged)) > 0) {
    await merge(checkout, onGithub(base), `what ${base} has`).catch(() => {});
  } else {
    await replay(checkout, merged, onGithub(base)).catch(() => {});
  }
  return true;
}
