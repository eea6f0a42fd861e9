import { MAX_LISTED } from '../../../common/worker';
import { listGit } from './git';
import type { GitStatus } from './git-status';

/** Without a remote that is all history. */
const MAX_COMMITS = 500;

const NAMES = ['-z', '--name-only', '--no-renames', '--relative', '--format='];

/** What the commits of each folder said last. The same branches, at the same commits, say the same again. */
const lastRead = new Map<string, { refs: string; names: Promise<string[]> }>();

/** The files that commits and stashes have changed which are nowhere but here. Undefined where git can't tell. */
export async function readUnpushed(folder: string, status: Promise<GitStatus>): Promise<string[] | undefined> {
  try {
    const found = await Promise.all([readCommitted(folder, status), listGit(folder, ['stash', 'list', ...NAMES])]);
    return [...new Set(found.flat())].slice(0, MAX_LISTED);
  } catch {
    return undefined;
  }
}

async function readCommitted(folder: string, status: Promise<GitStatus>): Promise<string[]> {
  const format = '--format=%(refname)%00%(upstream)%00%(objectname)';
  const [{ branch, head }, listed] = await Promise.all([
    status,
    listGit(folder, ['for-each-ref', format, 'refs/heads', 'refs/remotes']),
  ]);
  const detached = branch === 'HEAD' ? [head!] : [];
  const refs = [...listed, ...detached].join('\n');
  const last = lastRead.get(folder);
  if (last?.refs === refs) return last.names;
  const heads = [...mergedBranches(listed).map((name) => `--exclude=${name}`), '--branches', ...detached];
  const names = listGit(folder, ['log', `-${MAX_COMMITS}`, ...NAMES, ...heads, '--not', '--remotes', '--']);
  lastRead.set(folder, { refs, names });
  names.catch(() => lastRead.delete(folder));
  return names;
}

/** Those that were pushed and are gone there, as after a squashed merge, which leaves none of their commits. */
function mergedBranches(listed: string[]): string[] {
  const refs = listed.map((line) => line.split('\0') as [name: string, upstream?: string]);
  const known = new Set(refs.map(([name]) => name));
  return refs.flatMap(([name, upstream]) => (upstream && !known.has(upstream) ? name.replace('refs/heads/', '') : []));
}
