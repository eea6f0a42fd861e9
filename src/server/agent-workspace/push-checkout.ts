import { setTimeout as delay } from 'node:timers/promises';
import { nameSome } from '../../common/names';
import type { WorkerRequests, WorkspaceGitSnapshot } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { pullRequestsOf } from '../github/pull-requests';
import { workspaceRepository } from '../github/repository';
import { machineLink } from '../machines/link';
import type { MachineRow } from '../machines/machine';
import { githubTokenOn } from '../runs/github-token-on';

/** An agent's clone. */
export interface Checkout {
  machine: MachineRow;
  folder: string;
}

interface Order extends Omit<WorkerRequests['worker:finalize-git']['payload'], 'repoPath' | 'token'> {
  orgId: string;
  repoUrl: string;
  /** Whether the folder was made for the agent, as against a person's own clone. */
  isOwnClone: boolean;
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
  /** Whether that belongs in a pull request: it changes files, or one is open for it already. */
  isToOffer: boolean;
  /** What people should know was not pushed along, as a sentence. */
  leftOut?: string;
}

/** GitHub's answers may lag a moment behind a push. */
const LOOKS_MS = [0, 300, 1000, 3000];

/** Answers whether GitHub came to have what was pushed. */
export async function untilGithubHas(look: () => Promise<boolean>): Promise<boolean> {
  for (const ms of LOOKS_MS) {
    if (ms > 0) await delay(ms);
    if (await look()) return true;
  }
  return false;
}

/** To be asked before a push, which would also commit the marks of a conflict. */
export async function readCheckout(ctx: ServerContext, { machine, folder }: Checkout): Promise<WorkspaceGitSnapshot> {
  const { snapshot } = await machineLink(ctx).request(machine.id, 'worker:workspace-git', { repoPath: folder });
  const { conflicts, rebaseInProgress } = snapshot;
  if (conflicts.length > 0) {
    throw conflict(`Nothing was pushed: the agent left conflicts in ${nameSome(conflicts)}.`, 'needs_run');
  }
  if (rebaseInProgress) throw conflict('Nothing was pushed: the agent left a rebase unfinished.', 'needs_run');
  return snapshot;
}

/** Commits everything and pushes it, never with force, then compares GitHub's branch with the folder. */
export async function pushCheckout(ctx: ServerContext, checkout: Checkout, order: Order): Promise<Delivered> {
  const { machine, folder } = checkout;
  const { orgId, repoUrl, isOwnClone, ...request } = order;
  const github = workspaceRepository(ctx, orgId, repoUrl);
  const result = await machineLink(ctx).request(machine.id, 'worker:finalize-git', {
    ...request,
    repoPath: folder,
    ...(isOwnClone && { repoUrl }),
    ...githubTokenOn(ctx, machine, orgId),
  });
  const { branch, pushed: isNew, leftOut } = result;
  // An older worker doesn't say where it is.
  const sha = result.sha ?? (await readCheckout(ctx, checkout)).commits[0]?.sha ?? '';
  let head: string | null = null;
  const isThere = await untilGithubHas(async () => {
    head = await github.headOf(branch);
    if (head === null) return !isNew;
    // Somebody else may have pushed more since.
    return sha !== '' && (head.startsWith(sha) || (await github.contains(head, sha)));
  });
  if (!isThere) {
    throw conflict(`The push of ${branch} ended well, but GitHub’s branch doesn’t have the agent’s work.`);
  }
  const changed = head === null ? null : await github.filesChanged(order.base, head);
  const hasWork = head !== null && (Boolean(changed?.size) || !(await github.contains(order.base, head)));
  // Commits may be empty, or cancel each other out.
  const isToOffer =
    hasWork && (changed?.size !== 0 || (await pullRequestsOf(ctx, orgId, repoUrl).openFrom(branch)) !== undefined);
  return { branch, sha, isNew, hasWork, isToOffer, ...(leftOut && { leftOut }) };
}
