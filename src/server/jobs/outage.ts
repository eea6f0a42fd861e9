import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import type { ServerContext } from '../core/app';
import type { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { transaction } from '../core/transaction';
import { GithubAway } from '../github/client';
import { RemoteAway } from '../machines/git-words';
import { MachineAway } from '../machines/link';
import { lostTime } from '../machines/lost-time';
import { isGithubAway } from './git-failure';
import { type JobRow, jobById, updateJob } from './job';
import { withoutSecrets } from './keys';
import { emitJobEvent } from './owner';
import type { Step } from './step';
import { jobPatience, queueSignal, wakeJobs } from './wake';

const MAX_RETRY_MS = 30_000;
const LOOK_MS = 60_000;

/** By job, what pages say of one that can't reach its repository. It takes nobody's slot meanwhile. */
export const heldUp = perServer(() => new Map<string, string>());

/** Its owner hears once in each step why a job doesn't get on, also when the server is restarted meanwhile. */
export function reportDelay(ctx: ServerContext, { id }: JobRow, cause: 'away' | 'outage', text: string): void {
  const job = jobById(ctx.db, id)!;
  const heard = `${job.step}_${cause} `;
  if (job.heard_reasons.includes(heard)) return;
  transaction(ctx, () => {
    updateJob(ctx.db, id, { heard_reasons: job.heard_reasons + heard });
    emitJobEvent(ctx, job, { kind: 'delayed', text: withoutSecrets(ctx, job, text) });
  });
}

/** Whoever needs GitHub for their work. */
interface Waiting {
  /** Waits, then throws if nobody wants the work any more. */
  wait: Step['wait'];
  /** What happens "as soon as that works". */
  follows: string;
  /** Waits for the machine itself, and says whether it was away. Without it a machine's absence isn't waited for. */
  untilBack?: (error: Failure) => Promise<boolean>;
  /** Hears why it waits, but not at the first time: that may have been a moment. */
  onDelay: (text: string, isUnreached: boolean) => void;
}

/** Longer after each try. It ends at once when nobody wants the work any more. */
async function pause(ctx: ServerContext, tries: number, wait: Waiting['wait']): Promise<void> {
  const stop = new AbortController();
  const { signal } = stop;
  const ms = Math.min(MAX_RETRY_MS, jobPatience(ctx).retryMs * 2 ** tries);
  const isOver = delay(ms, true, { ref: false, signal });
  const wake = () => once(queueSignal(ctx), 'wake', { signal }).then(() => false);
  try {
    while (!(await wait(Promise.race([isOver, wake()]))));
  } finally {
    stop.abort();
  }
}

/**
 * Tries again while GitHub is out of reach, its API or its git. That is waited for however long it takes, as a machine
 * that is away is: whoever began anew would pay for the same work again. Any other trouble may be the repository's own,
 * and is borne for a limited time.
 */
export async function outlast<T>(
  ctx: ServerContext,
  attempt: () => Promise<T>,
  { wait, follows, untilBack, onDelay }: Waiting,
): Promise<T> {
  const { deliveryMs } = jobPatience(ctx);
  const lookAtLostTime = lostTime(ctx);
  let until = Date.now() + deliveryMs;
  // A computer that wakes up has no network for a moment.
  const addLostTime = () => {
    until += lookAtLostTime()(null);
  };
  // One try may take half an hour, which is no sleep.
  const timer = setInterval(addLostTime, LOOK_MS).unref();
  try {
    for (let tries = 0; ; tries++) {
      try {
        return await attempt();
      } catch (error) {
        addLostTime();
        if (!(error instanceof MachineAway) && !isGithubAway(error)) throw error;
        if (await untilBack?.(error)) {
          until = Date.now() + deliveryMs;
          continue;
        }
        if (error instanceof MachineAway && !untilBack) throw error;
        const isUnreached = error instanceof RemoteAway || error instanceof GithubAway;
        if (isUnreached) until = Date.now() + deliveryMs;
        else if (Date.now() >= until) throw error;
        await pause(ctx, tries, wait);
        if (tries === 0) continue;
        const text = isUnreached
          ? `${error.sentence} ${follows} as soon as that works.`
          : `${error.message.split('\n', 1)[0]} The server keeps trying.`;
        onDelay(text, isUnreached);
      }
    }
  } finally {
    clearInterval(timer);
  }
}

/** Has a step of a job outlast a GitHub that is away. */
export async function outlastOutages(
  ctx: ServerContext,
  { job, wait }: Step,
  attempt: () => Promise<void>,
  untilBack?: () => Promise<boolean>,
): Promise<void> {
  const follows = job.step === 'delivering' ? 'What the agent has finished is delivered' : 'The agent starts';
  const onDelay = (text: string, isUnreached: boolean) => {
    // Others may have its slot.
    if (isUnreached && !heldUp(ctx).has(job.id)) wakeJobs(ctx);
    if (isUnreached) heldUp(ctx).set(job.id, text);
    else heldUp(ctx).delete(job.id);
    reportDelay(ctx, job, 'outage', text);
  };
  try {
    await outlast(ctx, attempt, { wait, follows, untilBack, onDelay });
  } finally {
    heldUp(ctx).delete(job.id);
  }
}
