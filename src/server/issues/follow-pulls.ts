import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { grouped } from '../core/grouped';
import { workspaceRepository } from '../github/repository';
import { issuesInReview } from './issue';
import { loadPullRequest, numberOf } from './pull-request';

const LOOK_MS = 2 * 60_000;
const openPulls = z.array(z.object({ number: z.number() }));

/** Looks for pull requests that were merged or closed on GitHub's own site, with one request for each repository. */
export async function lookAtPullRequests(ctx: ServerContext): Promise<void> {
  const places = grouped(issuesInReview(ctx.db), ({ org_id, repo_url }) => `${org_id} ${repo_url}`);
  for (const [, issues] of places) {
    try {
      const repository = workspaceRepository(ctx, issues[0]!.org_id, issues[0]!.repo_url);
      const open = new Set((await repository.list('/pulls', openPulls)).map(({ number }) => number));
      for (const issue of issues) if (!open.has(numberOf(issue))) await loadPullRequest(ctx, issue, { fresh: true });
    } catch (error) {
      // GitHub is away, or no longer connected. The others may be reached.
      if (!(error instanceof Failure)) throw error;
    }
  }
}

export function followPullRequests(ctx: ServerContext): void {
  let isLooking = false;
  const timer = setInterval(async () => {
    if (isLooking) return;
    isLooking = true;
    await lookAtPullRequests(ctx).catch((error) => ctx.db.open && console.error('[server] pull requests', error));
    isLooking = false;
  }, LOOK_MS).unref();
  ctx.onClose(() => clearInterval(timer));
}
