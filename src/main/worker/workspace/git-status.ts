import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { GitChange } from '../../../common/worker';
import { ALL_NAMES, listGit, queryGit } from './git';

export interface GitFileChange extends GitChange {
  /** Where a renamed file came from. */
  oldPath?: string;
  /** "moved" to another commit, or only "edited" within, which no commit out here takes. */
  submodule: 'moved' | 'edited' | null;
  /** What the last commit has at this path. */
  inHead: 'nothing' | 'file' | 'submodule';
}

export interface GitStatus {
  /** "HEAD" when no branch is checked out, null outside a repository. */
  branch: string | null;
  /** The commit that is checked out; null before the first. */
  head: string | null;
  upstream: string | null;
  ahead: number | null;
  behind: number | null;
  changes: GitFileChange[];
}

/**
 * What changed in the agent's folder, with paths counted from it; never what changed elsewhere in the repository. Only
 * a folder outside of any repository has no state: every other failure is one.
 */
export async function readGitStatus(folder: string): Promise<GitStatus> {
  // A large repository takes long to look through. Whether there is one is for the prefix to say.
  const listed = readStatus(folder, 'normal');
  listed.catch(() => {});
  let prefix: string;
  try {
    prefix = await readPrefix(folder);
  } catch (error) {
    if (isOutsideRepository(error)) return parseStatus('', '');
    throw error;
  }
  const inside = parseStatus(await listed, prefix);
  // A folder that is new as a whole is one line to git, named after itself.
  if (!inside.changes.some(({ path }) => path === '')) return inside;
  return parseStatus(await readStatus(folder, 'all'), prefix);
}

/** git says "not a git repository: <path>" of one whose records are missing, which is something else. */
const isOutsideRepository = (error: unknown) =>
  /not a git repository \(or any (of the )?parent/.test((error as Error).message);

/** What changed anywhere in the repository: switching and rebasing concern all of it. */
export async function readRepositoryChanges(folder: string): Promise<GitFileChange[]> {
  const args = ['status', '--porcelain=v2', '--untracked-files=normal', '-z'];
  return parseStatus(await queryGit(folder, args, ALL_NAMES), '').changes;
}

/** The agent's folder as git names it from the repository's top: "packages/app/", or nothing at the top. */
export async function readPrefix(folder: string): Promise<string> {
  const read = queryGit(folder, ['rev-parse', '--show-prefix']);
  const prefix = await read.then(
    (line) => line.replace(/\n$/, ''),
    (error) => error as Error,
  );
  // git looks further up when a ".git" is damaged, and would call everything here new.
  if (
    prefix !== '' &&
    existsSync(join(folder, '.git')) &&
    (typeof prefix === 'string' || isOutsideRepository(prefix))
  ) {
    throw new Error('git can’t read the repository in this folder: its “.git” is damaged');
  }
  if (typeof prefix !== 'string') throw prefix;
  return prefix;
}

export interface NewFiles {
  /** Neither tracked nor ignored. */
  files: string[];
  /** Repositories and linked worktrees within this one, with "/" at their end. git keeps nothing of their content. */
  repositories: string[];
}

/** What is new below a path, counted from the agent's folder; ":/" stands for the whole repository. */
export async function readNewFiles(folder: string, pathspec = '.'): Promise<NewFiles> {
  const args = ['ls-files', '-z', '-o', '--exclude-standard', '--', pathspec];
  const names = await listGit(folder, args);
  const isRepository = (name: string) => name.endsWith('/');
  return { files: names.filter((name) => !isRepository(name)), repositories: names.filter(isRepository) };
}

/** Whether the repository holds work that no commit has. Another repository in one of its folders doesn't count. */
export async function hasUncommittedWork(folder: string): Promise<boolean> {
  const changes = await readRepositoryChanges(folder);
  if (changes.some(({ status, path }) => status !== '??' || !path.endsWith('/'))) return true;
  return changes.length > 0 && (await readNewFiles(folder, ':/')).files.length > 0;
}

function readStatus(folder: string, untracked: 'normal' | 'all'): Promise<string> {
  const args = ['--porcelain=v2', '--branch', '--ahead-behind', `--untracked-files=${untracked}`, '-z', '--', '.'];
  return queryGit(folder, ['status', ...args], ALL_NAMES);
}

const CONFLICT_STATUS = new Set(['UU', 'AA', 'DD', 'AU', 'UA', 'DU', 'UD']);

export function conflictPaths(changes: GitFileChange[]): string[] {
  return changes.filter(({ status }) => CONFLICT_STATUS.has(status)).map(({ path }) => path);
}

/** git marks a folder by "/" at its end, which its own patterns don't take everywhere. */
export const withoutSlash = (path: string) => path.replace(/\/$/, '');

/** How many fields stand before the path, by the first letter of a record. */
const FIELDS = { '1': 8, '2': 9, u: 10, '?': 1 } as const;

function parseStatus(text: string, prefix: string): GitStatus {
  const status: GitStatus = {
    branch: null,
    head: null,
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
      status.changes.push({ status: '??', path, staged: false, submodule: null, inHead: 'nothing' });
      continue;
    }
    const code = fields[1]!.replaceAll('.', ' ');
    const staged = code[0] !== ' ';
    status.changes.push({
      status: code.trim(),
      path,
      staged,
      submodule: submoduleState(fields[2]!, staged),
      inHead: headKind(record[0]!, fields),
      ...(record[0] === '2' && code.includes('R') && { oldPath: inFolder(records[at + 1] ?? '') }),
    });
    if (record[0] === '2') at += 1;
  }
  // Without counts the upstream branch is only a setting: it is gone from the remote.
  if (status.ahead === null) status.upstream = null;
  return status;
}

/** From git's "N..." for a file and "S" with three flags, of which the first tells of another commit. */
function submoduleState(flags: string, staged: boolean): GitFileChange['submodule'] {
  if (!flags.startsWith('S')) return null;
  return staged || flags[1] === 'C' ? 'moved' : 'edited';
}

/** From the file modes that git lists: of a conflict, "our" side is the last commit's. */
function headKind(record: string, fields: string[]): GitFileChange['inHead'] {
  const mode = record === '2' ? '000000' : fields[record === 'u' ? 4 : 3];
  return mode === '000000' ? 'nothing' : mode === '160000' ? 'submodule' : 'file';
}

function readHeader(status: GitStatus, header: string): void {
  const [, name, ...rest] = header.split(' ');
  const value = rest.join(' ');
  if (name === 'branch.oid' && value !== '(initial)') status.head = value;
  if (name === 'branch.head') status.branch = value === '(detached)' ? 'HEAD' : value;
  if (name === 'branch.upstream') status.upstream = value;
  if (name === 'branch.ab') {
    status.ahead = Number(rest[0]);
    status.behind = Math.abs(Number(rest[1]));
  }
}
