import type { GitWork } from '../../../common/worker';
import { currentBranch } from './branches';
import { commitAt, countCommits } from './commits';
import { ALL_NAMES, queryGit } from './git';
import { isMadeHere, readMoves } from './reflog';

const MAX_BRANCHES = 50;
const MAX_COMMITS = 100;
const DAY = 86_400;
/** How much later than it was asked the question may arrive, in seconds. */
const LATE = 10;

const linesOf = (text: string) => text.split('\n').filter(Boolean);

/** What of the work that a folder had is on no other branch. What nobody can tell isn't lost. */
export async function findLost(folder: string, { commits, paths, ago }: GitWork & { ago: number }): Promise<GitWork> {
  const moved = await committedSince(folder, Date.now() - ago).catch(() => null);
  const lost: GitWork = { commits: [], paths: moved ? paths.filter((path) => !moved.has(path)) : [] };
  for (const commit of commits) if (await isLost(folder, commit).catch(() => false)) lost.commits.push(commit);
  return lost;
}

/** Whether a commit stands on no branch, nor one that changes the same. */
async function isLost(folder: string, name: string): Promise<boolean> {
  const sha = await commitAt(folder, name);
  // A folder that was cloned anew never had it.
  if (!sha) return false;
  // What was pushed of the branch itself is taken back there with the next push.
  const own = [`origin/${await currentBranch(folder)}`, 'origin/HEAD'];
  const others = ['--branches', ...own.map((name) => `--exclude=${name}`), '--remotes'];
  if ((await countCommits(folder, sha, '--not', ...others)) === 0) return false;

  const newest = ['--sort=-committerdate', `--count=${MAX_BRANCHES}`, '--format=%(refname)'];
  const refs = linesOf(await queryGit(folder, ['for-each-ref', ...newest, 'refs/heads', 'refs/remotes']));
  // A copy is younger, by whatever clock.
  const from = Number(await queryGit(folder, ['log', '-1', '--format=%ct', sha, '--'])) - DAY;
  const ranges = refs.filter((ref) => !own.includes(ref.replace('refs/remotes/', ''))).map((ref) => `${ref}...${sha}`);
  const range = ['--cherry-pick', '--right-only', `--max-age=${from}`, ...ranges];
  return linesOf(await queryGit(folder, ['rev-list', ...range, '--'], ALL_NAMES)).includes(sha);
}

/** The files in the commits that were made in this folder since then, on whatever branch. */
async function committedSince(folder: string, time: number): Promise<Set<string>> {
  const range = ['--branches', '--remotes', `--max-age=${Math.floor(time / 1000) - LATE}`, '--'];
  const recent = linesOf(await queryGit(folder, ['rev-list', ...range], ALL_NAMES));
  const moves = recent.length > 0 ? await readMoves(folder) : [];
  const made = recent.filter((sha) => isMadeHere(moves, sha)).slice(0, MAX_COMMITS);
  if (made.length === 0) return new Set();
  const options = ['--no-walk', '-z', '--name-only', '--no-renames', '--relative', '--format='];
  return new Set((await queryGit(folder, ['log', ...options, ...made, '--'], ALL_NAMES)).split('\0').filter(Boolean));
}
