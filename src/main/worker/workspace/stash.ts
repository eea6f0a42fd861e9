import { currentBranch } from './branches';
import { refExists } from './commits';
import { requireConfirmation } from './confirmation';
import { gitChecked, queryGit, TO_ITS_END } from './git';
import { assertNothingInProgress } from './git-progress';
import { type GitFileChange, readGitStatus, readNewFiles, readPrefix } from './git-status';
import { assertIgnoredKept, findHiddenEdit, parentsOf, readIgnored, writtenBy } from './obstacles';
import { readWorktrees } from './worktrees';

const MESSAGE = 'Nuvra git panel';

export async function pushStash(folder: string): Promise<void> {
  const { changes } = await readGitStatus(folder);
  // A stash takes neither submodules nor other repositories: alone they would be stashed in words only.
  const isStashed = changes.some(({ status, submodule }) => status !== '??' && !submodule);
  const { files } = await readNewFiles(folder);
  if (!isStashed && files.length === 0) throw new Error('Nothing to stash');
  // A stash holds the files of a merge, but not that it was one, and a rebase would go on without its commit.
  await assertNothingInProgress(folder, 'stashing');
  await assertRestorable(folder, changes, files);
  const { here, others } = await readWorktrees(folder);
  const message = others.length > 0 ? `${MESSAGE} in ${here}` : MESSAGE;
  const below = (await readPrefix(folder)) ? ['--', '.'] : [];
  await gitChecked(folder, ['stash', 'push', '-u', '-m', message, ...below], TO_ITS_END);
}

/** Refuses what git would not bring back, or not even take along. */
async function assertRestorable(folder: string, changes: GitFileChange[], newFiles: string[]): Promise<void> {
  const folders = new Set(newFiles.flatMap(parentsOf));
  const committed = changes.flatMap(({ inHead, path, oldPath }) => oldPath ?? (inHead === 'file' ? path : []));
  const replaced = committed.find((path) => folders.has(path));
  if (replaced) {
    throw new Error(`“${replaced}” has become a folder, which git can’t restore from a stash. Commit it instead.`);
  }
  const hidden = await findHiddenEdit(folder);
  if (hidden) {
    throw new Error(
      `“${hidden}” was edited, but git was told to take it for unchanged, so a stash would lose the edits.`,
    );
  }
}

export async function popStash(folder: string, confirmed: string[]): Promise<void> {
  if (!(await refExists(folder, 'refs/stash'))) throw new Error('Nothing stashed');
  const origin = await stashedElsewhere(folder);
  if (origin) requireConfirmation(`This was stashed ${origin}. Restore it here?`, confirmed);
  await assertIgnoredKept(await readIgnored(folder), await writtenBy(folder, ['diff', 'refs/stash^1', 'refs/stash']));
  const pop = (...options: string[]) => gitChecked(folder, ['stash', 'pop', ...options], TO_ITS_END);
  // What others have staged beside the agent's folder may be older than what they have there now.
  if (await readPrefix(folder)) return void (await pop());
  await pop('--index').catch((error: Error) => {
    // What was staged no longer fits.
    if (!/without --index/.test(error.message)) throw error;
    return pop();
  });
}

/** A sentence about work that an agent has put aside, and may have forgotten. */
export async function nameStash(folder: string): Promise<string | undefined> {
  if (!(await refExists(folder, 'refs/stash'))) return undefined;
  const subject = (await queryGit(folder, ['log', '-1', '--format=%s', 'refs/stash', '--'])).trim();
  return `Work in a stash wasn’t pushed: “${subject}”.`;
}

/** All worktrees of a repository share its stashes. Says from where the latest one is, unless that is this folder. */
async function stashedElsewhere(folder: string): Promise<string | null> {
  const { here, others } = await readWorktrees(folder);
  if (others.length === 0) return null;
  const text = (await queryGit(folder, ['log', '-1', '--format=%B', 'refs/stash'])).trim();
  const [, branch = '', message = ''] = /^(?:WIP on|On) ([^:]+): (.*)/.exec(text) ?? [];
  const noted = message.startsWith(`${MESSAGE} in `) ? message.slice(`${MESSAGE} in `.length) : null;
  // One that was made in a terminal tells the branch only.
  if (noted === null ? branch === (await currentBranch(folder)) : noted === here) return null;
  const place = noted ?? others.find((other) => other.branch === branch)?.path;
  return `on ${branch}${place ? ` in ${place}` : ', maybe in another folder of this repository'}`;
}
