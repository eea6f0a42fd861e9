import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { lookAtRepositories, lookEvery, passFailures } from '../github/look-now-and-then';
import type { GithubRepository } from '../github/repository';
import { type IssueRow, issuesWithPull } from './issue';
import { loadPullRequest, numberOf } from './pull-request';

const LOOK_MS = 2 * 60_000;
/** How often one is looked at again that was closed while its issue waits for something else. */
const CLOSED_MS = 60 * 60_000;
/** For how long a closed pull request is expected to be opened again. */
const REOPENED_WITHIN_MS = 14 * 24 * 60 * 60_000;
const openPulls = z.array(z.object({ number: z.number() }));

/** When each waiting issue's pull request was found closed. Only once it is open again is there anything new. */
const closedSince = perServer(() => new Map<string, number>());

async function lookAtRepository(ctx: ServerContext, repository: GithubRepository, issues: IssueRow[]): Promise<void> {
  const known = closedSince(ctx);
  const open = new Set((await repository.list('/pulls', openPulls)).map(({ number }) => number));
  for (const issue of issues) {
    const isOpen = open.has(numberOf(issue));
    if (isOpen) known.delete(issue.id);
    if (isOpen !== (issue.status === 'cancelled')) continue;
    const isKnown = Date.now() - (known.get(issue.id) ?? Number.NEGATIVE_INFINITY) < CLOSED_MS;
    if (isKnown && issue.status !== 'in_review') continue;
    await passFailures(
      loadPullRequest(ctx, issue, { fresh: true }).then(({ pull }) => {
        if (pull.state === 'closed') known.set(issue.id, Date.now());
      }),
    );
  }
}

/** Looks for pull requests that were merged, closed or opened again on GitHub's own site, with one request for each repository. */
export async function lookAtPullRequests(ctx: ServerContext): Promise<void> {
  await lookAtRepositories(ctx, issuesWithPull(ctx.db, Date.now() - REOPENED_WITHIN_MS), lookAtRepository);
}

export const followPullRequests = (ctx: ServerContext): void => lookEvery(ctx, LOOK_MS, lookAtPullRequests);
