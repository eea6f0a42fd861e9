import { currentBranch } from './branches';
import { needsRun } from './coded-error';
import { type CommitIdentity, identityOptions } from './commit-identity';
import { commitAt, contains, countCommits, FROM_GITHUB } from './commits';
import { type GitOptions, gitChecked, gitIfAny, listGit, queryGit, TO_ITS_END, WITH_HOOK } from './git';
import { assertIgnoredKept, readIgnored, writtenBy } from './obstacles';
import { findTakenOut, hasStartedAt, isMadeHere, readMoves, TAKE_OVER } from './reflog';

// An agent's work belongs on its own branch, wherever the agent has left it: on another branch, on none, or behind what
// others have made of its branch on GitHub. Nothing here forces a push or drops a commit that only this folder has.

const REMOTE = { timeout: 300_000 };
const WHOLE_HISTORY = { timeout: 600_000 };

export interface Checkout {
  folder: string;
  author: CommitIdentity;
}

const onGithub = (branch: string) => `refs/remotes/origin/${branch}`;
const pendingRef = (branch: string, commit = '') => `refs/heads/${branch}-pending-${commit}`;

/** The commit of a branch on GitHub; empty where there is none. */
export async function headOnGithub({ folder }: Checkout, branch: string): Promise<string> {
  const ref = `refs/heads/${branch}`;
  const lines = (await gitChecked(folder, ['ls-remote', 'origin', ref], REMOTE)).split('\n');
  return lines.find((line) => line.endsWith(`\t${ref}`))?.split('\t')[0] ?? '';
}

/** Answers the branch's commit on GitHub; empty where there is none. */
export async function fetchBranch(checkout: Checkout, branch: string): Promise<string> {
  const { folder } = checkout;
  const head = await headOnGithub(checkout, branch);
  if (!head || head === (await commitAt(folder, onGithub(branch)))) return head;
  await gitChecked(folder, ['fetch', 'origin', `+refs/heads/${branch}:${onGithub(branch)}`], REMOTE);
  return commitAt(folder, onGithub(branch));
}

/** Commits are related only as far as the clone knows its history. */
export async function fetchWholeHistory(folder: string): Promise<void> {
  if ((await queryGit(folder, ['rev-parse', '--is-shallow-repository'])).trim() !== 'true') return;
  await gitChecked(folder, ['fetch', '--unshallow', 'origin'], WHOLE_HISTORY);
}

/** Refuses where a file that git ignores, and so no commit has, would be overwritten on the way between two commits. */
async function assertSparesIgnored(folder: string, from: string, to: string): Promise<void> {
  await assertIgnoredKept(await readIgnored(folder), await writtenBy(folder, ['diff', from, to]));
}

/** Has git merge, rebase or pick, or leaves everything as it was and throws. */
async function orAsBefore({ folder, author }: Checkout, command: string[], options: GitOptions): Promise<void> {
  try {
    await gitChecked(folder, [...identityOptions(author), ...command], options);
  } catch (error) {
    await gitChecked(folder, [command[0]!, '--abort'], TO_ITS_END).catch(() => {});
    throw error;
  }
}

/** Merges a commit, or leaves everything as it was and throws. */
async function merge(checkout: Checkout, commit: string, what: string): Promise<void> {
  const { folder } = checkout;
  const findBase = async () => (await gitIfAny(folder, ['merge-base', 'HEAD', commit])).trim();
  let base = await findBase();
  if (!base) {
    await fetchWholeHistory(folder);
    base = await findBase();
  }
  await assertSparesIgnored(folder, base || 'HEAD', commit);
  const options = ['--ff', '--commit', '--no-squash', '--no-edit', '-q', '-m', `Merge ${what}`];
  await orAsBefore(checkout, ['merge', ...options, commit], WITH_HOOK);
}

/** Makes the commits after `from` anew on top of another one, or leaves everything as it was and throws. */
async function replay(checkout: Checkout, from: string, onto: string): Promise<void> {
  await assertSparesIgnored(checkout.folder, 'HEAD', onto);
  const command = ['rebase', '-q', '--rebase-merges', '--no-keep-empty', '--no-autostash', '--onto', onto, from];
  await orAsBefore(checkout, command, { ...TO_ITS_END, env: TAKE_OVER });
}

/** Has the branch go on from another commit, which has all that the branch had. */
async function moveTo(folder: string, commit: string): Promise<void> {
  await assertSparesIgnored(folder, 'HEAD', commit);
  await gitChecked(folder, ['reset', '-q', '--keep', commit], { ...TO_ITS_END, env: TAKE_OVER });
}

/**
 * Checks out the branch with everything that the folder holds, committed or not. The branch that it was on stays where
 * it is. `commit` commits what isn't yet, for where both have to be merged. `base` is the branch that all work is for.
 */
export async function bringOnto(
  checkout: Checkout,
  branch: string,
  commit: () => Promise<unknown>,
  base?: string,
): Promise<void> {
  await moveOnto(checkout, branch, commit, base);
  await mergePending(checkout, branch, commit);
}

/** Merges what was on its way to the branch when a restart cut that off. */
async function mergePending(checkout: Checkout, branch: string, commit: () => Promise<unknown>): Promise<void> {
  const { folder } = checkout;
  const refs = await listGit(folder, ['for-each-ref', '--format=%(refname)', `${pendingRef(branch)}*`]);
  if (refs.length > 0) await commit();
  for (const ref of refs) {
    const name = ref.replace('refs/heads/', '');
    await merge(checkout, ref, 'the work that a restart cut off').catch((error: Error) => {
      throw needsRun(`${name} has to be merged into ${branch} first. ${error.message}`);
    });
    await gitChecked(folder, ['update-ref', '-d', ref]);
  }
}

/**
 * Whether any of a commit's history that the known one lacks is the agent's work: made here, also if it was pushed
 * since, or left by an earlier attempt, on a branch that is called after its own.
 */
async function hasOwnCommits(folder: string, branch: string, commit: string, known: string): Promise<boolean> {
  const others = [`--exclude=origin/${branch}-*`, FROM_GITHUB];
  if ((await countCommits(folder, commit, '--not', ...others, known)) > 0) return true;
  const commits = await listGit(folder, ['rev-list', commit, '--not', known, '--']);
  if (commits.length === 0) return false;
  const moves = await readMoves(folder);
  return commits.some((sha) => isMadeHere(moves, sha));
}

/** Puts one commit on top of the branch, or leaves everything as it was and throws. */
async function pick(checkout: Checkout, commit: string): Promise<void> {
  await assertSparesIgnored(checkout.folder, `${commit}^`, commit);
  await orAsBefore(checkout, ['cherry-pick', commit], WITH_HOOK);
}

async function moveOnto(
  checkout: Checkout,
  branch: string,
  commit: () => Promise<unknown>,
  base?: string,
): Promise<void> {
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
  const tip = (await commitAt(folder, ref)) || (await commitAt(folder, onGithub(branch)));
  const start = base ? await commitAt(folder, onGithub(base)) : '';
  const known = tip || start;
  const isOwn = !head || !known || (await hasOwnCommits(folder, branch, head, known));
  // An agent may have looked at what a colleague is making. That isn't its work, and stays where it is.
  const isOthers = !isOwn && (await countCommits(folder, head, '--not', known, ...(start ? [start] : []))) > 0;
  if (!head || (!isOthers && (!tip || (await contains(folder, head, tip))))) {
    // Files, index and an unfinished merge stay as they are.
    if (head) await gitChecked(folder, ['update-ref', ref, head]);
    return void (await pointTo(branch, head));
  }

  await pointTo('', head);
  let work = '';
  try {
    await commit();
    work = await commitAt(folder, 'HEAD');
    const hasWork = isOwn || work !== head;
    // From the checkout to the end of the merge nothing else holds the commit, and a restart may come between.
    if (hasWork) await gitChecked(folder, ['update-ref', pendingRef(branch, work), work]);
    await assertSparesIgnored(folder, work, known);
    await gitChecked(folder, ['update-ref', ref, known]);
    await gitChecked(folder, ['checkout', '-q', branch, '--'], TO_ITS_END);
    if (hasWork) {
      const takeAll = () => merge(checkout, work, from ? `the work on ${from}` : 'the work on no branch');
      // Edits that only fit on others' commits need those.
      await (isOwn ? takeAll() : pick(checkout, work).catch(takeAll));
      await gitChecked(folder, ['update-ref', '-d', pendingRef(branch, work)]);
    }
  } catch (error) {
    if (work) await gitChecked(folder, ['checkout', '-q', '--detach', work, '--'], TO_ITS_END);
    await pointTo(from, head);
    if (work) await gitChecked(folder, ['update-ref', '-d', pendingRef(branch, work)]);
    const where = from ? `on ${from}` : 'on no branch';
    const { message } = error as Error;
    throw needsRun(`the agent worked ${where}, and that can’t be brought onto ${branch}. ${message}`);
  }
}

/**
 * Makes anew on top of the branch on GitHub what the folder has beyond `takenOut`, which somebody has removed there with
 * a forced push. An agent that has merged both has everything again, so there only the changes since then count.
 */
async function leaveOut(checkout: Checkout, branch: string, takenOut: string): Promise<void> {
  const { folder, author } = checkout;
  const head = await commitAt(folder, 'HEAD');
  const hasMerged =
    (await contains(folder, head, onGithub(branch))) && !(await contains(folder, takenOut, onGithub(branch)));
  try {
    if (hasMerged) {
      await gitChecked(folder, ['reset', '-q', '--soft', takenOut]);
      const message = `Go on with ${branch} as it is on GitHub`;
      const command = ['commit', '-q', '--no-verify', '--allow-empty', '-m', message];
      await gitChecked(folder, [...identityOptions(author), ...command]);
    }
    await replay(checkout, takenOut, onGithub(branch));
  } catch {
    if (hasMerged) await gitChecked(folder, ['reset', '-q', '--soft', head]);
    throw needsRun(`somebody has rewritten ${branch} on GitHub, and the agent’s new commits don’t fit on that.`);
  }
}

/** Merges what was pushed of the base again: an agent that has gone back behind that would else undo it there. */
async function keepBase(checkout: Checkout, branch: string, pushed: string, base: string): Promise<void> {
  const { folder } = checkout;
  if (base === branch || !(await commitAt(folder, onGithub(base)))) return;
  const start = (await gitIfAny(folder, ['merge-base', pushed, onGithub(base)])).trim();
  // The agent's own commits may be in the base by now, and are what it has made anew.
  if (!start || (await contains(folder, 'HEAD', start)) || isMadeHere(await readMoves(folder), start)) return;
  await merge(checkout, start, `what ${branch} had of ${base}`).catch((error: Error) => {
    throw needsRun(`${base} has to be merged into ${branch} again. ${error.message}`);
  });
}

/**
 * Takes over what became of the branch on GitHub. What somebody has taken out there with a forced push stays out: only
 * what was never pushed is made anew on top. Others' commits are merged where `merges` says so and that goes without
 * conflicts. Answers the branch's commit on GitHub; empty where there is none.
 */
export async function followGithub(
  checkout: Checkout,
  branch: string,
  merges: boolean,
  base?: string,
): Promise<string> {
  const { folder } = checkout;
  const head = await fetchBranch(checkout, branch);
  if (!head) return '';
  const beyond = await listGit(folder, ['rev-list', 'HEAD', '--not', head, '--']);
  const isThere = await contains(folder, 'HEAD', head);
  if (isThere && beyond.length === 0) return head;

  const moves = await readMoves(folder);
  const { takenOut } = findTakenOut(moves, onGithub(branch), new Set(beyond));
  if (isThere && !takenOut) return head;
  if (!takenOut && (isMadeHere(moves, head) || hasStartedAt(moves, branch, head))) {
    if (base) await keepBase(checkout, branch, head, base);
    // The agent has amended, rebased or dropped what it had pushed. Without force that takes a merge that changes nothing.
    const message = `Replace what was pushed of ${branch} before`;
    const command = ['merge', '-q', '-s', 'ours', '-m', message, head];
    await gitChecked(folder, [...identityOptions(checkout.author), ...command], WITH_HOOK);
  } else if ((await countCommits(folder, 'HEAD', '--not', head, ...(takenOut ? [takenOut] : []))) === 0) {
    await moveTo(folder, onGithub(branch));
  } else if (takenOut) {
    await leaveOut(checkout, branch, takenOut);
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
  const { folder } = checkout;
  await fetchWholeHistory(folder);
  if (!(await fetchBranch(checkout, base)) || (await contains(folder, 'HEAD', onGithub(base)))) return false;
  if (!(await commitAt(folder, commit))) {
    await gitChecked(folder, ['fetch', 'origin', commit], REMOTE).catch(() => {});
  }
  const mergeBase = async (other: string) => (await gitIfAny(folder, ['merge-base', 'HEAD', other])).trim();
  const merged = (await commitAt(folder, commit)) && (await mergeBase(commit));
  if (!merged || (await contains(folder, onGithub(base), merged))) return false;

  await bringOnto(checkout, branch, async () => {});
  if ((await countCommits(folder, 'HEAD', '--not', merged, onGithub(base))) === 0) {
    await moveTo(folder, onGithub(base));
  } else if ((await countCommits(folder, '--merges', 'HEAD', '--not', merged)) > 0) {
    await merge(checkout, onGithub(base), `what ${base} has`).catch(() => {});
  } else {
    await replay(checkout, merged, onGithub(base)).catch(() => {});
  }
  return true;
}
