import { nameSome } from '../../../common/names';
import { currentBranch } from './branches';
import { identityOptions, resolveCommitIdentity } from './commit-identity';
import { contains, countCommits, refExists } from './commits';
import { requireChoice } from './confirmation';
import { gitChecked, gitIfAny, listGit, queryGit, TO_ITS_END } from './git';
import { assertGitBranchName } from './git-input';
import { assertNothingInProgress } from './git-progress';
import { hasUncommittedWork } from './git-status';
import { assertIgnoredKept, type FindOverwritten, readIgnored, writtenBy } from './obstacles';
import { findTakenOut, readMoves } from './reflog';

const REMOTE = { timeout: 180_000 };
/** The whole history comes over once, like a clone. */
const WHOLE_HISTORY = { timeout: 600_000 };

export async function fetchRemote(folder: string): Promise<void> {
  await gitChecked(folder, ['fetch', 'origin'], REMOTE);
}

/** Brings the branch up to date with its own one on the remote. */
export async function pull(folder: string, confirmed: string[]): Promise<void> {
  await assertCanUpdate(folder);
  const branch = await currentBranch(folder);
  if (!branch) throw new Error('Checkout a branch before pulling');
  const remote = (await gitIfAny(folder, ['config', '--get', `branch.${branch}.remote`])).trim();
  await fetchHistory(folder, remote && remote !== '.' ? remote : 'origin');
  const upstream = (await queryGit(folder, ['for-each-ref', '--format=%(upstream)', `refs/heads/${branch}`])).trim();
  const target = upstream || `refs/remotes/origin/${branch}`;
  if (!(await refExists(folder, target))) throw new Error(`${target.replace('refs/remotes/', '')} was not found`);
  await mergeOrRebase(folder, target, confirmed);
}

/** Brings the branch up to date with the one that the team integrates into. */
export async function sync(folder: string, wanted: string, confirmed: string[]): Promise<void> {
  await assertCanUpdate(folder);
  const branch = assertGitBranchName(wanted);
  const current = await currentBranch(folder);
  if (current === branch) throw new Error('This checkout is already on the integration branch');
  // Its own branch comes along: what stands there is pushed.
  const refs = [branch, current].filter(Boolean).map((name) => `refs/heads/${name}`);
  const onRemote = await gitChecked(folder, ['ls-remote', 'origin', ...refs], REMOTE);
  const [target, ...others] = refs.filter((ref) => onRemote.split(/\s/).includes(ref));
  if (target !== refs[0]) throw new Error(`origin/${branch} was not found`);
  const tracking = (ref: string) => ref.replace('refs/heads/', 'refs/remotes/origin/');
  await fetchHistory(
    folder,
    'origin',
    [target!, ...others].map((ref) => `+${ref}:${tracking(ref)}`),
  );
  await mergeOrRebase(folder, tracking(target!), confirmed);
}

async function assertCanUpdate(folder: string): Promise<void> {
  await assertNothingInProgress(folder, 'updating');
  if (await hasUncommittedWork(folder)) throw new Error('Commit or stash changes before updating.');
}

/** A repository that was cloned with its latest commits only gets the others first. */
async function fetchHistory(folder: string, remote: string, refspecs: string[] = []): Promise<void> {
  const isShallow = (await queryGit(folder, ['rev-parse', '--is-shallow-repository'])).trim() === 'true';
  if (isShallow) await gitChecked(folder, ['fetch', '--unshallow', remote, ...refspecs], WHOLE_HISTORY);
  else await gitChecked(folder, ['fetch', remote, ...refspecs], REMOTE);
}

/** Takes over what is new on another branch: by a rebase where that rewrites nobody's work, else by a merge. */
async function mergeOrRebase(folder: string, target: string, confirmed: string[]): Promise<void> {
  const identity = identityOptions(await resolveCommitIdentity(folder).catch(() => null));
  const findOverwritten = await readIgnored(folder);
  const hasCommits = await refExists(folder, 'HEAD');
  const takenOut = hasCommits && (await findTakenOutOf(folder, target, confirmed));
  if (takenOut) {
    await assertIgnoredKept(findOverwritten, await writtenByRebase(folder, target, takenOut));
    await gitChecked(folder, [...identity, 'rebase', '--rebase-merges', '--onto', target, takenOut], TO_ITS_END);
    return;
  }
  if (hasCommits && (await canRebase(folder, target, findOverwritten))) {
    await gitChecked(folder, [...identity, 'rebase', target], TO_ITS_END);
    return;
  }
  const range = hasCommits ? ['diff', `HEAD...${target}`] : ['log', '--format=', target];
  await assertIgnoredKept(findOverwritten, await writtenBy(folder, range));
  // Whatever the person's own settings say about merges.
  const options = ['--ff', '--commit', '--no-squash', '--no-edit', '--no-overwrite-ignore'];
  await gitChecked(folder, [...identity, 'merge', ...options, target], TO_ITS_END);
}

/** A rebase drops what somebody changed in a merge commit, and makes commits anew that others may have. */
async function canRebase(folder: string, target: string, findOverwritten: FindOverwritten): Promise<boolean> {
  const own = await countCommits(folder, 'HEAD', '--not', target);
  if (own === 0 || (await countCommits(folder, '--merges', 'HEAD', '--not', target)) > 0) return false;
  if ((await countCommits(folder, 'HEAD', '--not', target, '--remotes')) < own) return false;
  return !(await findOverwritten(await writtenByRebase(folder, target, target)));
}

/** On its way a rebase writes the files of the other branch as they are, and those of each commit since `from`. */
async function writtenByRebase(folder: string, target: string, from: string): Promise<string[]> {
  const written = [
    ['diff', 'HEAD', target],
    ['log', '--format=', `${from}..HEAD`],
  ];
  return (await Promise.all(written.map((args) => writtenBy(folder, args)))).flat();
}

const LEAVE_OUT = 'Leave them out';
const KEEP = 'Keep them';
const MAX_NAMED = 3;

/**
 * The last of the commits that somebody has taken out of the branch with a forced push, if they are to go here too.
 * Nobody but the person knows whether that was meant, or whether work was overwritten by mistake.
 */
async function findTakenOutOf(folder: string, target: string, confirmed: string[]): Promise<string> {
  const beyond = await listGit(folder, ['rev-list', 'HEAD', '--not', target, '--']);
  if (beyond.length === 0) return '';
  const { takenOut, replacedBy } = findTakenOut(await readMoves(folder), target, new Set(beyond));
  // Somebody who has merged both has kept them.
  if (!takenOut || (await contains(folder, 'HEAD', replacedBy!))) return '';
  // Commits that were only made anew there are no loss.
  const range = ['--cherry-pick', '--right-only', '--no-merges', `${target}...${takenOut}`];
  const subjects = await listGit(folder, ['log', '--format=%s', ...range, '--']);
  if (subjects.length === 0) return takenOut;
  const named = subjects.map((subject) => `“${subject.slice(0, 60)}”`);
  const branch = target.replace('refs/remotes/', '');
  const question = `Somebody has removed commits from ${branch} that are still here: ${nameSome(named, MAX_NAMED)}. If you keep them, your next push brings them back there. Leave the removed commits out here too?`;
  return requireChoice(question, [LEAVE_OUT, KEEP], confirmed) === LEAVE_OUT ? takenOut : '';
}
