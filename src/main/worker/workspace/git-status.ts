import type { GitChange } from '../../../common/worker';
import { git } from './git';

export interface GitFileChange extends GitChange {
  /** Where a renamed file came from. */
  oldPath?: string;
  submodule: boolean;
}

export interface GitStatus {
  /** "HEAD" when no branch is checked out, null outside a repository. */
  branch: string | null;
  hasCommits: boolean;
  upstream: string | null;
  ahead: number | null;
  behind: number | null;
  changes: GitFileChange[];
}

/** What changed in the agent's folder, with paths counted from it; never what changed elsewhere in the repository. */
export async function readGitStatus(folder: string): Promise<GitStatus> {
  const [prefix, status] = await Promise.all([readPrefix(folder), readStatus(folder, 'normal')]);
  const inside = parseStatus(status, prefix);
  // A folder that is new as a whole is one line to git, named after itself.
  if (!inside.changes.some(({ path }) => path === '')) return inside;
  return parseStatus(await readStatus(folder, 'all'), prefix);
}

/** What changed anywhere in the repository: switching and rebasing concern all of it. */
export async function readRepositoryChanges(folder: string): Promise<GitFileChange[]> {
  return parseStatus(await git(folder, ['status', '--porcelain=v2', '--untracked-files=normal', '-z']), '').changes;
}

/** The agent's folder as git names it from the repository's top: "packages/app/", or nothing at the top. */
export async function readPrefix(folder: string): Promise<string> {
  return (await git(folder, ['rev-parse', '--show-prefix'])).replace(/\n$/, '');
}

function readStatus(folder: string, untracked: 'normal' | 'all'): Promise<string> {
  return git(folder, [
    'status',
    '--porcelain=v2',
    '--branch',
    '--ahead-behind',
    `--untracked-files=${untracked}`,
    '-z',
    '--',
    '.',
  ]);
}

/** How many fields stand before the path, by the first letter of a record. */
const FIELDS = { '1': 8, '2': 9, u: 10, '?': 1 } as const;

function parseStatus(text: string, prefix: string): GitStatus {
  const status: GitStatus = {
    branch: null,
    hasCommits: false,
    upstream: null,
    ahead: null,
    behind: null,
    changes: [],
  };
  const inFolder = (path: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : path);
  const records = text.split('\0');
  for (let at = 0; at < records.length; at++) {
    const record = records[at]!;
    if (record.startsWith('# ')) {
      readHeader(status, record);
      continue;
    }
    const fieldCount = FIELDS[record[0] as keyof typeof FIELDS];
    if (!fieldCount) continue;
    const fields = record.split(' ', fieldCount);
    const path = inFolder(record.slice(fields.join(' ').length + 1));
    if (fieldCount === 1) {
      status.changes.push({ status: '??', path, staged: false, submodule: false });
      continue;
    }
    const code = fields[1]!.replaceAll('.', ' ');
    status.changes.push({
      status: code.trim(),
      path,
      staged: code[0] !== ' ',
      submodule: fields[2]!.startsWith('S'),
      ...(record[0] === '2' && code.includes('R') && { oldPath: inFolder(records[at + 1] ?? '') }),
    });
    if (record[0] === '2') at += 1;
  }
  // Without counts the upstream branch is only a setting: it is gone from the remote.
  if (status.ahead === null) status.upstream = null;
  return status;
}

function readHeader(status: GitStatus, header: string): void {
  const [, name, ...rest] = header.split(' ');
  const value = rest.join(' ');
  if (name === 'branch.oid') status.hasCommits = value !== '(initial)';
  if (name === 'branch.head') status.branch = value === '(detached)' ? 'HEAD' : value;
  if (name === 'branch.upstream') status.upstream = value;
  if (name === 'branch.ab') {
    status.ahead = Number(rest[0]);
    status.behind = Math.abs(Number(rest[1]));
  }
}
