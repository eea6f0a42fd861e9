import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writePrivateFile } from './backends/private-file';
import { getConfigDir } from './config-dir';
import { realPath, resolveInRepo } from './work-roots';
import { ALL_NAMES, literal, queryGit } from './workspace/git';

/**
 * The files that agents added to people's folders: a revert may delete those, while anything else that no commit holds
 * may be a person's. They are remembered over restarts, since people often look at the changes a day later.
 */

const LIST_NAME = 'added-files';
const MAX_REMEMBERED = 5000;

/** What git tracks or would track, each name with NUL at its end. */
const LIST_FILES = ['ls-files', '-co', '--exclude-standard', '-z'];

/** Notes what is in the folder before an agent works there. The answer is to be told of each file that it wrote. */
export function watchAddedFiles(folder: string): (written: string) => Promise<void> {
  // What the agent adds while this still reads counts as a person's, which is the safe mistake.
  const before = queryGit(folder, LIST_FILES, ALL_NAMES).then(
    (names) => `\0${names}`,
    () => null,
  );
  return async (written) => {
    const path = resolveInRepo(folder, written);
    const names = await before;
    if (path === null || names === null || names.includes(`\0${path}\0`)) return;
    // Ignored files were not listed before either.
    if (await queryGit(folder, [...LIST_FILES, '--', literal(path)])) remember(join(realPath(folder), path));
  };
}

/** Both take the absolute path, links resolved. */
export const wasAddedByAgent = (path: string) => read().includes(path);
export const forgetAdded = (path: string) => write(read().filter((other) => other !== path));

function remember(path: string): void {
  write([...read().filter((other) => other !== path), path]);
}

// In one go, so that runs that end an edit together don't lose each other's.

function read(): string[] {
  try {
    return readFileSync(join(getConfigDir(), LIST_NAME), 'utf8').split('\0').filter(Boolean);
  } catch {
    return [];
  }
}

function write(paths: string[]): void {
  writePrivateFile(getConfigDir(), LIST_NAME, paths.slice(-MAX_REMEMBERED).join('\0'));
}
