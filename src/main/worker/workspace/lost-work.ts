import type { GitWork } from '../../../common/worker';
import { currentBranch } from './branches';
import { commitAt } from './commits';
import { gitIfAny, listGit, TookTooLong } from './git';
import { isMadeHere, readMoves } from './reflog';

/** How many branches are compared by what their files hold. */
const MAX_BRANCHES = 20;
const MAX_COMMITS = 100;
/** Whoever asks waits for two minutes, and would ask the same again. */
const MAX_MS = 60_000;
const DAY = 86_400;
/** How much later than it was asked the question may arrive, in seconds. */
const LATE = 10;

/**
 * What of the work that a folder had is in no branch, and which commits are in one. What nobody can tell is neither, nor is
 * what would have to be found out after a command that took too long.
 */
export async function findLost(folder: string, { commits, paths, ago }: GitWork & { ago: number }) {
  const lost: GitWork = { commits: [], paths: [] };
  const kept: string[] = [];
  const pass = (error: unknown) => {
    if (error instanceof TookTooLong) throw error;
    return null;
  };
  try {
    const moved = paths.length > 0 && (await committedSince(folder, Date.now() - ago).catch(pass));
    if (moved) lost.paths = paths.filter((path) => !moved.has(path));
    if (commits.length > 0) lost.commits = (await lostCommits(folder, commits, kept).catch(pass)) ?? [];
  } catch {
    // It ends with what is known.
  }
  return { lost, kept };
}

/** Commits in no branch, neither as they were nor made anew, nor what they have changed. The others go to `kept`. */
async function lostCommits(folder: string, names: string[], kept: string[]): Promise<string[]> {
  const until = Date.now() + MAX_MS;
  const successorOf = await readAmends(folder);
  const missing = new Map<string, string>();
  for (const name of names) {
    const sha = await commitAt(folder, name);
    // A folder that was cloned anew never had it.
    if (sha) missing.set(name, successorOf(sha));
  }
  const keep = (isKept: (sha: string) => boolean) => {
    for (const [name, sha] of missing) if (isKept(sha) && missing.delete(name)) kept.push(name);
  };
  // What was pushed of the branch itself is taken back there with the next push.
  const own = [`origin/${await currentBranch(folder)}`, 'origin/HEAD'];
  const branches = ['--branches', ...own.map((name) => `--exclude=${name}`), '--remotes'];
  const shas = () => [...new Set(missing.values())];
  if (missing.size === 0) return [];
  const nowhere = new Set(await listGit(folder, ['rev-list', ...shas(), '--not', ...branches, '--']));
  keep((sha) => !nowhere.has(sha));
  if (missing.size === 0) return [];

  // A commit that was picked, rebased or applied elsewhere keeps who wrote it, and when.
  const written = '%ae %at %s';
  const mine = await listGit(folder, ['log', '--no-walk', `--format=%H %ct ${written}`, ...shas(), '--']);
  const [about, times] = [new Map<string, string>(), [] as number[]];
  for (const line of mine) {
    const [sha = '', time, ...rest] = line.split(' ');
    about.set(sha, rest.join(' '));
    times.push(Number(time));
  }
  const since = `--max-age=${Math.min(...times) - DAY}`;
  const others = new Set(await listGit(folder, ['log', since, `--format=${written}`, ...branches, '--']));
  keep((sha) => others.has(about.get(sha) ?? ''));

  const newest = ['--sort=-committerdate', '--format=%(refname) %(tree)'];
  const refs = (await listGit(folder, ['for-each-ref', ...newest, 'refs/heads', 'refs/remotes']))
    .map((line) => line.split(' ') as [name: string, tree: string])
    .filter(([name]) => !own.includes(name.replace('refs/remotes/', '')))
    .slice(0, MAX_BRANCHES);
  // Squashed with others, or committed anew: merged, it would change nothing. Nor would the commits before it.
  for (const sha of shas().reverse()) {
    for (const [name, tree] of refs) {
      if (Date.now() > until) return [];
      if (![...missing.values()].includes(sha)) break;
      if ((await treeOfMerge(folder, name, sha)) !== tree) continue;
      const held = new Set(await listGit(folder, ['rev-list', sha, '--not', name, '--']));
      keep((each) => held.has(each));
    }
  }
  return [...missing.keys()];
}

/** Git before 2.38 can't tell. */
const treeOfMerge = (folder: string, branch: string, sha: string): Promise<string | undefined> =>
  gitIfAny(folder, ['merge-tree', '--write-tree', branch, sha]).then(
    (text) => text.split('\n', 1)[0],
    (error) => (error instanceof TookTooLong ? Promise.reject(error) : undefined),
  );

/** Gives the commit that one has become by being amended, however often. */
async function readAmends(folder: string): Promise<(sha: string) => string> {
  const next = new Map<string, string>();
  /** Where each branch was before. */
  const ends = new Map<string, string>();
  for (const { sha, ref, why } of (await readMoves(folder)).reverse()) {
    const before = ends.get(ref);
    if (before && why.startsWith('commit (amend)')) next.set(before, sha);
    ends.set(ref, sha);
  }
  return (sha) => {
    const seen = new Set<string>();
    let now = sha;
    while (next.has(now) && !seen.has(now)) {
      seen.add(now);
      now = next.get(now)!;
    }
    return now;
  };
}

/** The files in the commits that were made in this folder since then, on whatever branch. */
async function committedSince(folder: string, time: number): Promise<Set<string>> {
  const range = ['--branches', '--remotes', `--max-age=${Math.floor(time / 1000) - LATE}`, '--'];
  const recent = await listGit(folder, ['rev-list', ...range]);
  if (recent.length === 0) return new Set();
  const moves = await readMoves(folder);
  // Git can be told to keep no log.
  if (moves.length === 0) throw new Error('Nobody can tell what was committed here.');
  const made = recent.filter((sha) => isMadeHere(moves, sha)).slice(0, MAX_COMMITS);
  if (made.length === 0) return new Set();
  const options = ['--no-walk', '-z', '--name-only', '--no-renames', '--relative', '--format='];
  return new Set(await listGit(folder, ['log', ...options, ...made, '--']));
}
