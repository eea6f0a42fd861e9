import { newFirst } from '../../common/git-changes';
import { nameSome } from '../../common/names';
import type { WorkerGitAction } from '../../common/worker';
import type { Person, ServerContext } from '../core/app';
import { ownerOf } from '../machines/machine';
import type { AgentFolder } from './agent-folder';
import { readGit } from './git';
import { termsOf } from './git-actions';

/** What the agent's chat is to say once somebody has done this on a colleague's own computer; null if nothing. */
export async function lineAbout(
  ctx: ServerContext,
  person: Person,
  folder: AgentFolder,
  action: WorkerGitAction,
): Promise<string | null> {
  const { told } = termsOf(action);
  const owner = ownerOf(ctx.db, folder.machine);
  if (!told || !owner || owner.id === person.id) return null;
  const { changes } = await readGit(ctx, folder);
  const paths = newFirst(changes.filter(told.to)).map((path) => `\`${path}\``);
  return paths.length > 0 ? `${person.name} ${told.did} on ${owner.name}’s computer: ${nameSome(paths)}.` : null;
}
