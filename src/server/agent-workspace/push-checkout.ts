import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { machineLink } from '../machines/link';
import type { MachineRow } from '../machines/machine';
import { githubTokenOn } from './github-token-on';

/** An agent's clone, and the branch that its work goes to. */
export interface Checkout {
  machine: MachineRow;
  folder: string;
  branch: string;
}

/** Whether there is work that the remote lacks, only work that was pushed before, or none. */
export type CheckoutWork = 'new' | 'pushed' | 'none';

const MAX_NAMED = 5;

/** To be asked before a push, which would also push a branch without commits and commit the marks of a conflict. */
export async function readCheckoutWork(
  ctx: ServerContext,
  { machine, folder, branch }: Checkout,
): Promise<CheckoutWork> {
  const { snapshot } = await machineLink(ctx).request(machine.id, 'worker:workspace-git', { repoPath: folder });
  const { conflicts, rebaseInProgress, changes, ahead, upstream } = snapshot;
  if (conflicts.length > 0) {
    const more = conflicts.length > MAX_NAMED ? ` and ${conflicts.length - MAX_NAMED} more` : '';
    throw conflict(
      `Nothing was pushed: the agent left conflicts in ${conflicts.slice(0, MAX_NAMED).join(', ')}${more}.`,
    );
  }
  if (rebaseInProgress) throw conflict('Nothing was pushed: the agent left a rebase unfinished.');
  if (changes.length > 0 || ahead !== 0) return 'new';
  return upstream === `origin/${branch}` ? 'pushed' : 'none';
}

/** Commits everything and pushes it, never with force. */
export const pushCheckout = (
  ctx: ServerContext,
  { machine, folder, branch }: Checkout,
  orgId: string,
  message: string,
) =>
  machineLink(ctx).request(machine.id, 'worker:finalize-git', {
    repoPath: folder,
    branch,
    message,
    ...githubTokenOn(ctx, machine, orgId),
  });
