import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitChange } from '../../../common/worker';
import { readNewFiles } from './git-status';

/** Beyond so many files in a folder's changes the list is too long to be read anyway. */
const MAX_FILES = 2000;

/**
 * Tells what stands at each changed path from what stood there before, by times and sizes: large files take too long to
 * read. A new folder, which git lists as one, has another version with each file in it.
 */
export async function versionsOf(folder: string, changes: Pick<GitChange, 'path'>[]): Promise<Map<string, string>> {
  const listed = new Set(changes.map(({ path }) => path));
  if (listed.size > MAX_FILES) return new Map();
  const hasFolders = changes.some(({ path }) => path.endsWith('/'));
  const within = hasFolders ? (await readNewFiles(folder)).files.filter((file) => !listed.has(file)) : [];
  // A new folder like `vendor/` may hold more. What is listed beside it has a version all the same.
  const files = listed.size + within.length > MAX_FILES ? [...listed] : [...listed, ...within];
  const states = await Promise.all(
    files.map(async (file) => {
      const found = await lstat(join(folder, file)).catch(() => null);
      return `${file}\0${found && !found.isDirectory() && `${found.mtimeMs} ${found.size}`}\0`;
    }),
  );
  const hashes = new Map([...listed].map((path) => [path, createHash('sha1')]));
  for (const [at, file] of files.entries()) hashes.get(listedAs(file, listed))?.update(states[at]!);
  return new Map([...hashes].map(([path, hash]) => [path, hash.digest('base64url')]));
}

/** The path itself, or the folder above it that is listed. */
function listedAs(file: string, listed: ReadonlySet<string>): string {
  let path = file;
  while (path && !listed.has(path)) path = path.slice(0, path.lastIndexOf('/', path.length - 2) + 1);
  return path;
}
