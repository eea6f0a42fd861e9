import { setTimeout as delay } from 'node:timers/promises';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { transaction } from '../core/transaction';
import { GithubAway } from '../github/client';
import { RemoteAway } from '../machines/git-words';
import { MachineAway } from '../machines/link';
import { lostTime } from '../machines/lost-time';
import { isGithubAway } from './git-failure';
import { withoutSecrets } from './keys';
import { emitJobEvent, ownerOf } from './owner';
import type { Step } from './step';
import { jobPatience, wakeJobs } from './wake';

const MAX_RETRY_MS = 30_000;
const LOOK_MS = 60_000;

/** By job, what pages say of one whose machine can't reach its repository. It takes nobody's place meanwhile. */
export const heldUp = perServer(() => new Map<string, string>());

/** Longer after each try. */
export const beforeRetry = (ctx: ServerContext, tries: number): Promise<unknown> =>
  delay(Math.min(MAX_RETRY_MS, jobPatience(ctx).retryMs * 2 ** tries), null, { ref: false });

/**
 * Tries a step again while GitHub is out of reach. That of a machine without a connection is waited for however long it
 * takes, as a machine that is away is; any other trouble until the step's time is over. `untilBack` waits for the
 * machine itself, and says whether it was away; without it the step ends then.
 */
export async function outlastOutages(
  ctx: ServerContext,
  { job, wait }: Step,
  attempt: () => Promise<void>,
  untilBack?: () => Promise<boolean>,
): Promise<void> {
  const { deliveryMs } = jobPatience(ctx);
  const isFinished = job.step === 'delivering';
  const lookAtLostTime = lostTime(ctx);
  let until = Date.now() + deliveryMs;
  // A computer that wakes up has no network for a moment.
  const addLostTime = () => {
    until += lookAtLostTime()(null);
  };
  // One try may take half an hour, which is no sleep.
  const timer = setInterval(addLostTime, LOOK_MS).unref();
  let isTold = false;
  try {
    for (let tries = 0; ; tries++) {
      try {
        return await attempt();
      } catch (error) {
        addLostTime();
        if (!(error instanceof MachineAway) && !isGithubAway(error)) throw error;
        if (await untilBack?.()) {
          until = Date.now() + deliveryMs;
          continue;
        }
        if (error instanceof MachineAway && !untilBack) throw error;
        const isUnreached = error instanceof RemoteAway;
        // Whoever repeats what has failed would pay for the same work again.
        const isLasting =
          isUnreached || (isFinished && error instanceof GithubAway && ownerOf(ctx, job).repeatsFailures);
        if (!isLasting && Date.now() >= until) throw error;
        await wait(beforeRetry(ctx, tries));
        // Not at the first time: it may have been a moment.
        if (tries === 0) continue;
        const follows = isFinished
          ? 'What the agent has finished there is delivered as soon as that works.'
          : 'The agent starts as soon as that works.';
        const text = isUnreached
          ? `${error.sentence} ${follows}`
          : `${error.message.split('\n', 1)[0]} The server keeps trying.`;
        if (isUnreached) heldUp(ctx).set(job.id, text);
        else heldUp(ctx).delete(job.id);
        if (isTold) continue;
        isTold = true;
        transaction(ctx, () => emitJobEvent(ctx, job, { kind: 'delayed', text: withoutSecrets(ctx, job, text) }));
        // Others may have its place.
        wakeJobs(ctx);
      }
    }
  } finally {
    clearInterval(timer);
    heldUp(ctx).delete(job.id);
  }
}
