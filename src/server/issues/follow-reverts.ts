import { z } from 'zod';
import type { ServerContext } from '../core/app';
import { type OpenedPull, openedPulls, pullNumber, setPullState } from '../github/opened-pulls';
import { pollRepositories } from '../github/poll-repositories';
import type { GithubRepository } from '../github/repository';
import { bringBack, loseRunsIn } from '../room-agents/own-pulls';
import { issueById } from './issue';
import { followPullEnd } from './issue-lessons';
import { notifyOfRevert } from './issue-notices';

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

async function pollRepository(ctx: ServerContext, repository: GithubRepository, merged: OpenedPull[]): Promise<void> {
  const newest = '/pulls?state=closed&sort=updated&direction=desc&per_page=100';
  const pulls = await repository.read(newest, closedPulls, { fresh: true });
  const revertsOf = (number: number) => pulls.filter((pull) => pull.reverts === number && pull.number > number);
  // A revert may have been reverted itself.
  const isInForce = (number: number): boolean => !revertsOf(number).some((revert) => isInForce(revert.number));
  for (const pull of merged) {
    const { url, owner_id } = pull;
    const number = pullNumber(url);
    const reverts = revertsOf(number);
    if (reverts.length === 0) continue;
    const by = reverts.find((revert) => isInForce(revert.number));
    const [state, message] = by
      ? (['reverted', `By pull request #${by.number}`] as const)
      : (['merged', `Pull request #${number} was merged again`] as const);
    setPullState(ctx.db, url, state);
    if (pull.state !== state) {
      notifyOfRevert(ctx, pull, state, message);
      if (by) loseRunsIn(ctx, owner_id, url, 'reverted');
      else bringBack(ctx.db, url, 'reverted');
    }
    // It may have been deleted while GitHub took its time.
    const issue = issueById(ctx.db, owner_id);
    if (issue?.status === 'done' && issue.pr_url === url) followPullEnd(ctx, issue, state, message);
  }
}

/** Looks for merges that were reverted on GitHub, with one request for each repository. */
export async function pollReverts(ctx: ServerContext): Promise<void> {
  const merged = openedPulls(ctx.db, ['merged', 'reverted'], Date.now() - REVERTED_WITHIN_MS);
  await pollRepositories(ctx, merged, pollRepository);
}
