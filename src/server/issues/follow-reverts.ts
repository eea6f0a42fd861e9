import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { lookAtRepositories, lookEvery } from '../github/look-now-and-then';
import type { GithubRepository } from '../github/repository';
import { type IssueRow, issueById } from './issue';
import { followPullEnd } from './issue-lessons';
import { numberOf } from './pull-request';

const LOOK_MS = 10 * 60_000;
const REVERTED_WITHIN_MS = 14 * 24 * 60 * 60_000;

/** GitHub's own "Revert" names the pull request that it takes back. */
const REVERTS = /^Reverts (?:[\w.-]+\/[\w.-]+)?#(\d+)/im;

const closedPulls = z.array(
  z
    .object({ number: z.number(), merged_at: z.string().nullish(), body: z.string().nullish() })
    .transform(({ number, merged_at, body }) => ({
      number,
      reverts: merged_at ? Number(REVERTS.exec(body ?? '')?.[1] ?? 0) : 0,
    })),
);

async function lookAtRepository(ctx: ServerContext, repository: GithubRepository, issues: IssueRow[]): Promise<void> {
  const newest = '/pulls?state=closed&sort=updated&direction=desc&per_page=100';
  const pulls = await repository.read(newest, closedPulls, { fresh: true });
  const revertsOf = (number: number) => pulls.filter((pull) => pull.reverts === number && pull.number > number);
  // A revert may have been reverted itself.
  const isInForce = (number: number): boolean => !revertsOf(number).some((revert) => isInForce(revert.number));
  for (const { id } of issues) {
    // It may have been deleted while GitHub took its time.
    const issue = issueById(ctx.db, id);
    if (!issue) continue;
    const reverts = revertsOf(numberOf(issue));
    const by = reverts.find(({ number }) => isInForce(number));
    if (by) followPullEnd(ctx, issue, 'reverted', `By pull request #${by.number}`);
    else if (reverts.length > 0)
      followPullEnd(ctx, issue, 'merged', `Pull request #${numberOf(issue)} was merged again`);
  }
}

/** Looks for merges of finished issues that were reverted on GitHub, with one request for each repository. */
export async function lookForReverts(ctx: ServerContext): Promise<void> {
  const issues = ctx.db
    .prepare<[number], IssueRow>(
      // The merge itself may have been noticed late.
      `SELECT * FROM issues WHERE status = 'done' AND updated_at > ? AND pull_end IN ('merged', 'reverted')`,
    )
    .all(Date.now() - REVERTED_WITHIN_MS);
  await lookAtRepositories(ctx, issues, lookAtRepository);
}

export const followReverts = (ctx: ServerContext): void => lookEvery(ctx, LOOK_MS, lookForReverts);
