import { setTimeout as delay } from 'node:timers/promises';
import type { WorkerRequests, WorkspaceGitSnapshot } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { workspaceRepository } from '../github/repository';
import { machineLink } from '../machines/link';
import type { MachineRow } from '../machines/machine';
import { githubTokenOn } from './github-token-on';

/** An agent's clone. */
export interface Checkout {
  machine: MachineRow;
  folder: string;
}

interface Order extends Omit<WorkerRequests['worker:finalize-git']['payload'], 'repoPath' | 'token'> {
  orgId: string;
  repoUrl: string;
  /** The branch that the work is to go into. */
  base: string;
}

/** What GitHub has of an agent's work, read back after the push. */
export interface Delivered {
  branch: string;
  /** The commit that the agent's folder is at. */
  sha: string;
  /** Whether this push has brought it there. */
  isNew: boolean;
  /** Whether the branch has anything that its base lacks. */
  hasWork: boolean;
}

const MAX_NAMED = 5;
/** GitHub's answers may lag a moment behind a push. */
const LOOKS_MS = [0, 300, 1000, 3000];

/** To be asked before a push, which would also commit the marks of a conflict. */
export async function readCheckout(ctx: ServerContext, { machine, folder }: Checkout): Promise<WorkspaceGitSnapshot> {
  const { snapshot } = await machineLink(ctx).request(machine.id, 'worker:workspace-git', { repoPath: folder });
  const { conflicts, rebaseInProgress } = snapshot;
  if (conflicts.length > 0) {
    const more = conflicts.length > MAX_NAMED ? ` and ${conflicts.length - MAX_NAMED} more` : '';
    throw conflict(
      `Nothing was pushed: the agent left conflicts in ${conflicts.slice(0, MAX_NAMED).join(', ')}${more}.`,
    );
  }
  if (rebaseInProgress) throw conflict('Nothing was pushed: the agent left a rebase unfinished.');
  return snapshot;
}

/** Commits everything and pushes it, never with force, then compares GitHub's branch with the folder. */
export async function pushCheckout(ctx: ServerContext, checkout: Checkout, order: Order): Promise<Delivered> {
  const { machine, folder } = checkout;
  const { orgId, repoUrl, ...request } = order;
  const github = workspaceRepository(ctx, orgId, repoUrl);
  const result = await machineLink(ctx).request(machine.id, 'worker:finalize-git', {
    ...request,
    repoPath: folder,
    ...githubTokenOn(ctx, machine, orgId),
  });
  const { branch, pushed: isNew } = result;
  // An older worker doesn't say where it is.
  const sha = result.sha ?? (await readCheckout(ctx, checkout)).commits[0]?.sha ?? '';
  for (const ms of LOOKS_MS) {
    if (ms > 0) await delay(ms);
    const head = await github.headOf(branch);
    if (head === null && !isNew) return { branch, sha, isNew: false, hasWork: false };
    // Somebody else may have pushed more since.
    if (head !== null && sha && (head.startsWith(sha) || (await github.contains(head, sha)))) {
      return { branch, sha, isNew, hasWork: !(await github.contains(order.base, head)) };
    }
  }
  throw conflict(`The push of ${branch} ended well, but GitHub’s branch doesn’t have the agent’s work.`);
}
