import { githubTokenOn } from '../agent-workspace/github-token-on';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { workspaceRepository } from '../github/repository';
import { endWorker, startHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { machineById } from '../machines/machine';
import type { PlaceRow } from './place-row';

/** Pushes what only a place on this server has to branches of their own, and answers their names. */
export async function saveLeftovers(ctx: ServerContext, place: PlaceRow): Promise<string[]> {
  const machine = machineById(ctx.db, place.machine_id);
  if (!machine || !place.folder || !place.repo_url || !place.branch) return [];
  // An agent that was just stopped may still write.
  await endWorker(ctx, machine.id);
  await startHosted(ctx, place.id, machine.id);
  const { branches } = await machineLink(ctx).request(machine.id, 'worker:push-leftovers', {
    repoPath: place.folder,
    branch: place.branch,
    name: `${place.branch}-unfinished-${place.id.slice(-6)}`,
    message: 'Unfinished work of a Nuvra agent',
    uncommitted: place.is_scratch === 0,
    ...githubTokenOn(ctx, machine, place.org_id),
  });
  const github = branches.length > 0 && workspaceRepository(ctx, place.org_id, place.repo_url);
  for (const { branch, sha } of github ? branches : []) {
    if (github && (await github.headOf(branch)) !== sha) throw conflict(`GitHub doesn’t have ${branch}.`);
  }
  return branches.map(({ branch }) => branch);
}
