import { untilGithubHas } from '../agent-workspace/push-checkout';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { workspaceRepository } from '../github/repository';
import { endWorker, startHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { machineById } from '../machines/machine';
import { githubTokenOn } from '../runs/github-token-on';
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
    repoUrl: place.repo_url,
    branch: place.branch,
    name: `${place.branch}-unfinished-${place.id.slice(-6)}`,
    message: 'Unfinished work of a Nuvra agent',
    uncommitted: place.is_scratch === 0,
    ...githubTokenOn(ctx, machine, place.org_id),
  });
  for (const { branch, sha } of branches) {
    const github = workspaceRepository(ctx, place.org_id, place.repo_url);
    const isThere = await untilGithubHas(async () => (await github.headOf(branch)) === sha);
    if (!isThere) throw conflict(`GitHub doesn’t have ${branch}.`);
  }
  return branches.map(({ branch }) => branch);
}
