import { lstat } from 'node:fs/promises';
import { relative } from 'node:path';
import { execCli } from './process';
import { realPath, resolveInside } from './work-roots';

const MAX_OUTPUT = 8 * 1024 * 1024;

/**
 * The path within the folder with "/" separators, or null when it lies outside or is the folder itself. Links on the
 * way are followed; a link at its end is itself what git and a revert look at.
 */
export function resolveInRepo(folder: string, path: string): string | null {
  const entry = resolveInside(folder, path, { forDelete: true });
  return entry === null ? null : relative(realPath(folder), entry).replaceAll('\\', '/');
}

function git(folder: string, args: string[]): Promise<{ stdout: string }> {
  return execCli('git', ['--literal-pathspecs', ...args], { cwd: folder, maxBuffer: MAX_OUTPUT });
}

/** What git prints; when it fails, what it had printed until then. */
async function runGit(folder: string, args: string[]): Promise<string> {
  try {
    return (await git(folder, args)).stdout;
  } catch (error) {
    return (error as { stdout?: string }).stdout ?? '';
  }
}

async function gitSucceeds(folder: string, args: string[]): Promise<boolean> {
  return git(folder, args).then(
    () => true,
    () => false,
  );
}

function isTracked(folder: string, path: string): Promise<boolean> {
  return gitSucceeds(folder, ['ls-files', '--error-unmatch', '--', path]);
}

async function exists(folder: string, path: string): Promise<boolean> {
  return lstat(`${folder}/${path}`).then(
    () => true,
    () => false,
  );
}

/** Plain unified diffs, whatever the person's own git settings make of them. */
const DIFF = ['-c', 'diff.noprefix=false', '-c', 'diff.mnemonicPrefix=false', 'diff', '--no-color', '--no-ext-diff'];

/** What changed in one file since the last commit; a new file is all added lines. */
export async function getFileDiff(folder: string, path: string): Promise<string> {
  const inRepo = resolveInRepo(folder, path);
  if (inRepo === null) return '';
  for (const against of [['HEAD'], [], ['--cached']]) {
    const diff = (await runGit(folder, [...DIFF, ...against, '--', inRepo])).trim();
    if (diff) return diff;
  }
  if (!(await exists(folder, inRepo)) || (await isTracked(folder, inRepo))) return '';
  return (await runGit(folder, [...DIFF, '--no-index', '--', '/dev/null', inRepo])).trim();
}

export interface RevertResult {
  reverted: string[];
  /** One sentence for each path that could not be reverted. */
  errors: string[];
}

/** Puts committed files back and deletes new ones. What git has no earlier version of, but may not be new, stays. */
export async function revertFiles(folder: string, paths: string[]): Promise<RevertResult> {
  const result: RevertResult = { reverted: [], errors: [] };
  for (const path of paths) {
    const inRepo = path.trim() ? resolveInRepo(folder, path.trim()) : null;
    if (inRepo === null) continue;
    try {
      await revertFile(folder, inRepo);
      result.reverted.push(inRepo);
    } catch (error) {
      result.errors.push(`Failed to revert ${inRepo}: ${reason(error)}`);
    }
  }
  return result;
}

async function revertFile(folder: string, path: string): Promise<void> {
  if (path.split('/').some((part) => part.toLowerCase() === '.git')) throw new Error("it belongs to git's own records");
  // Without git's word every file would look new.
  await git(folder, ['rev-parse', '--is-inside-work-tree']);
  if (await gitSucceeds(folder, ['cat-file', '-e', `HEAD:./${path}`])) {
    await git(folder, ['reset', '--quiet', 'HEAD', '--', path]);
    await git(folder, ['checkout', 'HEAD', '--', path]);
    return;
  }
  if (await isTracked(folder, path)) await git(folder, ['reset', '--quiet', '--', path]);
  if (!(await exists(folder, path))) return;
  // Cleaning spares ignored files and repositories of their own.
  await git(folder, ['clean', '--force', '-d', '--quiet', '--', path]);
  if (await exists(folder, path)) throw new Error('git holds no earlier version of it');
}

function reason(error: unknown): string {
  const { stderr, message } = error as { stderr?: string; message?: string };
  return (
    stderr
      ?.trim()
      .split('\n')[0]
      ?.replace(/^(fatal|error): /, '') ||
    message ||
    'unknown error'
  );
}
