import { newFirst } from '../../common/git-changes';
import { nameSome } from '../../common/names';
import type { WorkerGitAction } from '../../common/worker';
import type { Person, ServerContext } from '../core/app';
import { ownerOf } from '../machines/machine';
import type { AgentFolder } from './agent-folder';
import { readGit } from './git';
import { termsOf } from './git-actions';

/**
 * What the agent's chat is to say once somebody has done this in a colleague's folder; null if nothing. It is theirs on
 * their own computer, and on a machine that is nobody's if they put the agent there.
 */
export async function lineAbout(
  ctx: ServerContext,
  person: Person,
  folder: AgentFolder,
  action: WorkerGitAction,
): Promise<string | null> {
  const { told } = termsOf(action);
  const owner = ownerOf(ctx.db, folder.machine);
  if (!told || (owner?.id ?? folder.seat.created_by) === person.id) return null;
  const { changes } = await readGit(ctx, folder);
  const paths = newFirst(changes.filter(told.to)).map((path) => `\`${path}\``);
  const where = owner ? ` on ${owner.name}’s computer` : '';
  return paths.length > 0 ? `${person.name} ${told.did}${where}: ${nameSome(paths)}.` : null;
}
