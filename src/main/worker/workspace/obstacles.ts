import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inPieces, listGit, queryGit } from './git';
import { withoutSlash } from './git-status';

// Where a file is to be written, git removes ignored files without a word, and with some commands anything else too.

export async function kindOf(folder: string, path: string): Promise<'nothing' | 'folder' | 'file'> {
  try {
    return (await lstat(join(folder, path))).isDirectory() ? 'folder' : 'file';
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return 'nothing';
    throw error;
  }
}

/** Whether two names stand for one file, as they do where upper and lower case are the same. */
export async function isSameFile(folder: string, path: string, other: string): Promise<boolean> {
  const read = (name: string) => lstat(join(folder, name), { bigint: true }).catch(() => null);
  const [one, two] = await Promise.all([read(path), read(other)]);
  return one !== null && one.ino === two?.ino && one.dev === two.dev;
}

/**
 * What stands where a file is to be written: something at that path, or a file in place of one of its folders. With
 * `isOwnFile` a file at the path is the one that is meant to be overwritten.
 */
export async function findObstacle(folder: string, path: string, { isOwnFile = false } = {}): Promise<string | null> {
  for (const parent of parentsOf(path)) {
    const kind = await kindOf(folder, parent);
    if (kind === 'nothing') return null;
    if (kind === 'file') return parent;
  }
  const kind = await kindOf(folder, path);
  if (kind === 'file') return isOwnFile ? null : path;
  return kind === 'folder' && (await readdir(join(folder, path))).length > 0 ? path : null;
}

/** From the top down. */
export function parentsOf(path: string): string[] {
  const parts = path.split('/').slice(0, -1);
  return parts.map((_, index) => parts.slice(0, index + 1).join('/'));
}

/** Finds among files to be written, named from the repository's top, one that would replace something ignored. */
export type FindOverwritten = (paths: string[]) => Promise<string | null>;

export async function readIgnored(folder: string): Promise<FindOverwritten> {
  const top = (await queryGit(folder, ['rev-parse', '--show-toplevel'])).replace(/\n$/, '');
  // A folder that is ignored as a whole is one name.
  const args = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--directory'];
  const ignored = (await listGit(top, args)).map(withoutSlash);
  const names = new Set(ignored);
  const holders = new Set(ignored.flatMap(parentsOf));
  return async (paths) => {
    for (const path of paths) {
      if (names.has(path) || holders.has(path)) return path;
      const obstacle = parentsOf(path).some((parent) => names.has(parent)) && (await findObstacle(top, path));
      if (obstacle) return obstacle;
    }
    return null;
  };
}

/** The files that a command would write: "diff" with one or two commits, or "log" with a range of them. */
export async function writtenBy(folder: string, [command, ...range]: string[]): Promise<string[]> {
  const options = ['-z', '--name-only', '--no-renames', '--diff-filter=d'];
  return listGit(folder, [command!, ...options, ...range, '--']);
}

export async function assertIgnoredKept(findOverwritten: FindOverwritten, written: string[]): Promise<void> {
  const path = await findOverwritten(written);
  if (path)
    throw new Error(`“${path}” would be overwritten, and git ignores it, so no commit has it. Move it away first.`);
}

/**
 * An edited file that git was told to "assume unchanged", as people do with local settings. A stash and an aborted
 * rebase write the committed one over it.
 */
export const findHiddenEdit = async (folder: string, pathspec = '.'): Promise<string | undefined> =>
  (await findEditsOf(/^h/, folder, pathspec))[0];

/** The edited files that no commit takes along, since git was told to take them for unchanged or to skip them. */
export const findUncommittable = (folder: string): Promise<string[]> => findEditsOf(/^[hsS]/, folder, ':/');

/** The edited ones of the files that git has marked so. */
async function findEditsOf(mark: RegExp, folder: string, pathspec: string): Promise<string[]> {
  const entries = await listGit(folder, ['ls-files', '-v', '-s', '-z', '--', pathspec]);
  const hidden = entries.flatMap((entry) => {
    const [, sha, path] = (mark.test(entry) && /^\w 100\d+ (\w+) 0\t(.+)$/s.exec(entry)) || [];
    return sha && path ? [{ sha, path }] : [];
  });
  const edited: string[] = [];
  await inPieces(hidden, async (part) => {
    const kinds = await Promise.all(part.map(({ path }) => kindOf(folder, path)));
    const files = part.filter((_, index) => kinds[index] === 'file');
    if (files.length === 0) return;
    const hashes = await listGit(folder, ['hash-object', '--', ...files.map(({ path }) => path)]);
    edited.push(...files.filter(({ sha }, index) => hashes[index] !== sha).map(({ path }) => path));
  });
  return edited;
}
