import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { forgetAdded, wasAddedByAgent } from './added-files';
import { realPath, resolveInRepo } from './work-roots';
import { gitChecked, gitSoFar, literal } from './workspace/git';
import { PATCH } from './workspace/git-snapshot';
import { newFileDiff } from './workspace/new-file-diff';
import { findObstacle } from './workspace/obstacles';

/** Characters of a diff. Written as JSON, which can take six bytes for each, it must fit into one message. */
const MAX_DIFF = 5_000_000;

function isTracked(folder: string, path: string): Promise<boolean> {
  return succeeds(gitChecked(folder, ['ls-files', '--error-unmatch', '--', literal(path)]));
}

function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  );
}

function exists(folder: string, path: string): Promise<boolean> {
  return succeeds(lstat(join(folder, path)));
}

/** What changed in one file since the last commit; a new file is all added lines. One that is too long is cut. */
export const getFileDiff = async (folder: string, path: string): Promise<string> =>
  // One character too many tells a revert that the end is missing.
  (await readFileDiff(folder, path)).slice(0, MAX_DIFF + 1);

async function readFileDiff(folder: string, path: string): Promise<string> {
  const inRepo = resolveInRepo(folder, path);
  if (inRepo === null) return '';
  for (const against of [['HEAD'], [], ['--cached']]) {
    const diff = (await gitSoFar(folder, ['diff', ...PATCH, ...against, '--', literal(inRepo)])).trim();
    if (diff) return diff;
  }
  if (!(await exists(folder, inRepo)) || (await isTracked(folder, inRepo))) return '';
  const diff = (await newFileDiff(folder, inRepo, MAX_DIFF + 1)).trim();
  return hidesContent(diff) ? withBlobHash(folder, inRepo, diff) : diff;
}

/** Without a hash the diff of a binary file reads the same whatever the file holds. */
const hidesContent = (patch: string) => /^Binary files /m.test(patch) && !/^index /m.test(patch);

/** Adds the `index` line that git prints once the new file is staged. */
async function withBlobHash(folder: string, path: string, diff: string): Promise<string> {
  const hash = (await gitSoFar(folder, ['hash-object', '--', path])).trim();
  return hash ? diff.replace(/^(?=Binary files )/m, `index ${'0'.repeat(hash.length)}..${hash}\n`) : diff;
}

export interface RevertResult {
  reverted: string[];
  /** One sentence for each path that could not be reverted. */
  errors: string[];
}

/**
 * Staging a new file gives its diff an `index` line and changes nothing. Of a binary file that line is all there is, and
 * git shortens its hashes as it sees fit.
 */
const comparable = (patch: string) =>
  patch
    .trim()
    .replace(/^index .*\n(?=--- )/m, '')
    .replace(/^index (\w{7})\w*\.\.(\w{7})\w*/m, 'index $1..$2');

/**
 * Puts committed files back and deletes those that agents added. What else no commit holds stays: it may be a person's.
 * With `expectedPatch` a file is only touched while that is its whole diff.
 */
export async function revertFiles(folder: string, paths: string[], expectedPatch?: string): Promise<RevertResult> {
  const result: RevertResult = { reverted: [], errors: [] };
  for (const path of paths) {
    const inRepo = path.trim() ? await revertedPath(folder, path) : null;
    if (inRepo === null) continue;
    try {
      await revertFile(folder, inRepo, expectedPatch);
      result.reverted.push(inRepo);
    } catch (error) {
      result.errors.push(`Failed to revert ${inRepo}: ${reason(error)}`);
    }
  }
  return result;
}

/** A name may end in a blank, beside a file that doesn't. */
async function revertedPath(folder: string, path: string): Promise<string | null> {
  const exact = resolveInRepo(folder, path);
  const isKnown = exact !== null && ((await exists(folder, exact)) || (await isCommitted(folder, exact)));
  return isKnown ? exact : resolveInRepo(folder, path.trim());
}

const isCommitted = (folder: string, path: string) =>
  succeeds(gitChecked(folder, ['cat-file', '-e', `HEAD:./${path}`]));

async function revertFile(folder: string, path: string, expectedPatch?: string): Promise<void> {
  if (path.split('/').some((part) => part.toLowerCase() === '.git')) throw new Error("it belongs to git's own records");
  // Without git's word every file would look new.
  await gitChecked(folder, ['rev-parse', '--is-inside-work-tree']);
  if (expectedPatch !== undefined && comparable(await getFileDiff(folder, path)) !== comparable(expectedPatch)) {
    throw new Error('it was changed or committed since, so it stays as it is');
  }
  // Only the start of a huge diff is there.
  if (expectedPatch !== undefined && (hidesContent(expectedPatch) || expectedPatch.length > MAX_DIFF)) {
    throw new Error('its diff doesn’t show whether it was changed since, so it stays as it is');
  }
  if (await isCommitted(folder, path)) {
    const obstacle = await findObstacle(folder, path, { isOwnFile: true });
    if (obstacle) throw new Error(`“${obstacle}” is in its place now and would be overwritten`);
    await gitChecked(folder, ['reset', '--quiet', 'HEAD', '--', literal(path)]);
    await gitChecked(folder, ['checkout', 'HEAD', '--', literal(path)]);
    return;
  }
  const added = join(realPath(folder), path);
  const isStaged = await isTracked(folder, path);
  if (wasAddedByAgent(added)) {
    if (isStaged) await gitChecked(folder, ['reset', '--quiet', '--', literal(path)]);
    // Spares what has come to be ignored, or a repository of its own.
    await gitChecked(folder, ['clean', '--force', '--quiet', '--', literal(path)]);
    forgetAdded(added);
  } else if (isStaged && !(await exists(folder, path))) {
    await gitChecked(folder, ['checkout', '--', literal(path)]);
    return;
  }
  if (await exists(folder, path)) throw new Error('no commit holds an earlier version of it');
}

/** The first line of git's words without their label. */
function reason(error: unknown): string {
  return (error as Error).message.split('\n')[0]!.replace(/^(fatal|error): /, '');
}
