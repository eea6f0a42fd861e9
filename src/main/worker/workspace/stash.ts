import { refExists } from './branches';
import { gitChecked, TO_ITS_END } from './git';
import { readGitStatus, readNewFiles, readPrefix } from './git-status';
import { assertIgnoredKept, readIgnored, writtenBy } from './obstacles';

export async function pushStash(folder: string): Promise<void> {
  const { changes } = await readGitStatus(folder);
  // A stash takes neither submodules nor other repositories: alone they would be stashed in words only.
  const isStashed = changes.some(({ status, submodule }) => status !== '??' && !submodule);
  if (!isStashed && (await readNewFiles(folder)).files.length === 0) throw new Error('Nothing to stash');
  const below = (await readPrefix(folder)) ? ['--', '.'] : [];
  await gitChecked(folder, ['stash', 'push', '-u', '-m', 'Nuvra git panel', ...below], TO_ITS_END);
}

export async function popStash(folder: string): Promise<void> {
  if (!(await refExists(folder, 'refs/stash'))) throw new Error('Nothing stashed');
  await assertIgnoredKept(await readIgnored(folder), await writtenBy(folder, ['diff', 'refs/stash^1', 'refs/stash']));
  await gitChecked(folder, ['stash', 'pop'], TO_ITS_END);
}
