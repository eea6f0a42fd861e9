/** The pull requests of sessions' agents: which runs are in them, and what follows when people close one on GitHub. */
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import { every } from '../core/timers';
import { pullNumber } from '../github/opened-pulls';
import { passFailures, pollRepositories } from '../github/poll-repositories';
import { type PullRequestHead, readFiles, readPullRequest } from '../github/read-pull-request';
import type { GithubRepository } from '../github/repository';
import { unlearn } from '../memory/learning/learn';
import type { SeatRow } from '../rooms/seat';
import type { RunRow } from '../runs/run';
import { markUndone, takenBackBy } from '../runs/undone';

const LOOK_MS = 10 * 60_000;
const CLOSED_WITHIN_MS = 14 * 24 * 60 * 60_000;

const runsIn = (db: Database, roomId: string, prUrl: string) =>
  db
    .prepare<string[], RunRow>('SELECT * FROM runs WHERE room_id = ? AND pull_url = ? AND is_undone = 0')
    .all(roomId, prUrl);

/** A pull request was closed, or its merge reverted, and what the runs in it changed is gone. */
export function loseRunsIn(ctx: ServerContext, roomId: string, prUrl: string, how: 'closed' | 'reverted'): void {
  for (const run of runsIn(ctx.db, roomId, prUrl)) unlearn(ctx, run, { id: `${how} ${prUrl}` });
}

export function bringBack(db: Database, prUrl: string, how: 'closed' | 'reverted'): void {
  for (const runId of takenBackBy(db, `${how} ${prUrl}`)) markUndone(db, runId, false);
}

/**
 * Everything that was in the agent's folder at that time is in this pull request. A `former` one of the same branch was
 * closed, or is the same; after a merge there is another branch.
 */
export function noteRunsIn(
  db: Database,
  { id, room_id }: Pick<SeatRow, 'id' | 'room_id'>,
  prUrl: string,
  former: string | null,
  at = Date.now(),
): void {
  db.prepare(
    `UPDATE runs SET pull_url = @prUrl WHERE room_id = @room_id AND agent_id = @id AND ended_at <= @at
       AND (pull_url = '' OR pull_url = @former)`,
  ).run({ id, room_id, former, prUrl, at });
  if (former) bringBack(db, former, 'closed');
}

interface Offered extends Pick<SeatRow, 'room_id'> {
  org_id: string;
  repo_url: string;
  pr_url: string;
}

/** Nothing happens any more to those that were merged. */
const merged = perServer(() => new Set<string>());

/** Whether what it changes can't have got into its base by another way. */
async function isNowhereElse(repository: GithubRepository, { number, headSha, baseRef }: PullRequestHead) {
  const [files, others] = await Promise.all([readFiles(repository, number), repository.filesChanged(headSha, baseRef)]);
  return others !== null && !files.some(({ path }) => others.has(path));
}

async function pollPull(ctx: ServerContext, repository: GithubRepository, seat: Offered): Promise<void> {
  const { db } = ctx;
  const { room_id, pr_url: prUrl } = seat;
  const pull = await readPullRequest(repository, pullNumber(prUrl), { fresh: true });
  if (pull.state === 'merged') merged(ctx).add(prUrl);
  if (pull.state !== 'closed') return bringBack(db, prUrl, 'closed');
  // One that stays closed is looked at for weeks.
  if (runsIn(db, room_id, prUrl).length === 0 || !(await isNowhereElse(repository, pull))) return;
  loseRunsIn(ctx, room_id, prUrl, 'closed');
}

/** Where an integrator has brought work together, that may have gone into another pull request. */
export async function pollOwnPulls(ctx: ServerContext): Promise<void> {
  const seats = ctx.db
    .prepare<[number], Offered>(
      `SELECT s.room_id, s.pr_url, s.repo_url, r.org_id FROM seats s JOIN rooms r ON r.id = s.room_id
       WHERE s.pr_url IS NOT NULL AND s.repo_url IS NOT NULL AND r.integration_agent_id IS NULL
         AND EXISTS (SELECT 1 FROM runs WHERE room_id = s.room_id AND agent_id = s.id AND started_at > ?
           AND pull_url = s.pr_url)`,
    )
    .all(Date.now() - CLOSED_WITHIN_MS)
    .filter(({ pr_url }) => !merged(ctx).has(pr_url));
  await pollRepositories(ctx, seats, async (_, repository, ofOne) => {
    for (const seat of ofOne) await passFailures(pollPull(ctx, repository, seat));
  });
}

export const followOwnPulls = (ctx: ServerContext): void => every(ctx, LOOK_MS, () => pollOwnPulls(ctx));
