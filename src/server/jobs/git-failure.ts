import { isFailure } from '../../common/failure-codes';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { GithubAway, GithubDenied } from '../github/client';
import { workspaceRepository } from '../github/repository';
import { RemoteAway } from '../machines/git-words';
import { MachineAway } from '../machines/link';
import type { JobRow } from './job';

/** How git says that it didn't get through, as against a refusal. */
const NO_CONNECTION =
  /(connection|operation) (refused|reset|timed out)|returned error: 5\d\d|hung up unexpectedly|early EOF|RPC failed/i;

/** GitHub can't be reached, which may pass. */
export const isGithubAway = (error: unknown): error is Failure =>
  error instanceof GithubAway ||
  error instanceof RemoteAway ||
  (error instanceof Failure && !isFailure(error, 'needs_run') && NO_CONNECTION.test(error.message));

/** How git says that the connection may not push, which may read all the same. */
const MAY_NOT_PUSH = /returned error: 403|authentication failed|could not read username|permission to \S+ denied/i;

const BRANCH_MOVED = /\[rejected\].*\((fetch first|non-fast-forward)\)/;

/** Refuses with a sentence unless the job's workspace reaches its repository, and `branch` in it. In doubt it passes. */
export async function requireRepository(ctx: ServerContext, job: JobRow, branch?: string): Promise<void> {
  await workspaceRepository(ctx, job.org_id, job.repo_url!)
    .requireReached(branch)
    .catch((error) => (error instanceof GithubAway ? undefined : Promise.reject(error)));
}

/** Throws what people can do about a clone of `ref`, or a push, that failed; git's own words where nothing is known. */
export async function explainGitFailure(ctx: ServerContext, job: JobRow, error: unknown, ref?: string): Promise<never> {
  if (!job.repo_url || !(error instanceof Failure) || error instanceof MachineAway) throw error;
  // A hook may say anything.
  if (isFailure(error, 'needs_run')) throw error;
  if (BRANCH_MOVED.test(error.message)) {
    throw conflict(
      `Nothing was pushed: ${job.branch} has commits on GitHub that the agent’s checkout lacks. Its next run has to fetch and merge them.`,
      'needs_run',
    );
  }
  await requireRepository(ctx, job, ref);
  throw MAY_NOT_PUSH.test(error.message) ? new GithubDenied(error.message) : error;
}
