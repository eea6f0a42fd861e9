import type { ServerContext } from '../core/app';
import { Failure, sentenceFor } from '../core/failure';
import { transaction } from '../core/transaction';
import { runEngine } from '../runs/engine';
import { deleteMessagesIn, lastReply } from '../runs/messages';
import { runById } from '../runs/run';
import { isGithubAway } from './git-failure';
import { deleteJobRows, insertJob, type JobRow, jobById, type NewJob, openJobsOf, updateJob } from './job';
import { withoutSecrets } from './keys';
import { emitJobEvent, type FailureCause, type JobEnd, JobFailure, type WaitReason } from './owner';
import { releasePlaces, settlePlace } from './place';
import { requireJobRights } from './rights';
import { wakeJobs } from './wake';

/** Stores a job with whatever else the caller's transaction holds, and answers its id. */
export function addJob(ctx: ServerContext, wanted: NewJob): string {
  requireJobRights(ctx.db, wanted.personId, wanted.orgId, wanted.machineId);
  const id = insertJob(ctx.db, wanted);
  wakeJobs(ctx);
  return id;
}

export const hasHeard = ({ heard_reasons }: Pick<JobRow, 'heard_reasons'>, reason: WaitReason) =>
  heard_reasons.includes(`${reason} `);

/** Leaves a job waiting, or puts one back that had started. */
export function holdJob(ctx: ServerContext, job: JobRow, reason: WaitReason, text: string): void {
  const isWaiting = job.step === 'waiting';
  if (isWaiting && hasHeard(job, reason)) return;
  transaction(ctx, () => {
    updateJob(ctx.db, job.id, { step: 'waiting', heard_reasons: `${isWaiting ? job.heard_reasons : ''}${reason} ` });
    emitJobEvent(ctx, job, { kind: 'waiting', reason, text });
    if (!isWaiting) wakeJobs(ctx);
  });
}

export const replyOf = (ctx: ServerContext, job: JobRow): string =>
  withoutSecrets(ctx, job, (job.run_id && lastReply(ctx.db, job.run_id, { onlyFinished: true })?.content) || '');

/** Ends a job in whatever step it is; one that has ended stays as it is. */
export function endJob(
  ctx: ServerContext,
  id: string,
  end: Pick<JobEnd, 'outcome' | 'prUrl' | 'prText' | 'error' | 'cause'>,
) {
  const { db } = ctx;
  transaction(ctx, () => {
    const job = jobById(db, id);
    if (!job || job.ended_at !== null) return;
    updateJob(db, id, { step: end.outcome, ended_at: Date.now() });
    if (job.run_id && runById(db, job.run_id)?.ended_at === null) runEngine(ctx).abort(job.owner_id, job.agent_id);
    const reply = replyOf(ctx, job);
    emitJobEvent(ctx, job, {
      ...end,
      kind: 'end',
      // Some tools say their vendor's refusal as if it were the agent's reply.
      reply: end.error?.includes(reply.trim()) ? '' : reply,
      hasChanges: job.has_changes === 1,
      ...(job.usage && { usage: JSON.parse(job.usage) }),
      ...(end.error && { error: withoutSecrets(ctx, job, end.error) }),
    });
    // After the owner has heard: it may have added the next job of this place.
    settlePlace(ctx, job);
    wakeJobs(ctx);
  });
}

export function failJob(ctx: ServerContext, id: string, error: unknown): void {
  if (!(error instanceof Failure)) console.error('[server] job', error);
  endJob(ctx, id, { outcome: 'failed', error: sentenceFor(error), cause: causeOf(error) });
}

function causeOf(error: unknown): FailureCause {
  if (error instanceof JobFailure) return error.cause;
  if (error instanceof Failure && error.code === 'needs_key') return 'needs_key';
  return isGithubAway(error) ? 'capacity' : 'other';
}

/** Aborts its run, and nothing that has not begun is pushed or opened afterwards. */
export const cancelJob = (ctx: ServerContext, id: string) => endJob(ctx, id, { outcome: 'cancelled' });

/** For an owner that is being deleted: its jobs, its transcript and its places go too. */
export function deleteJobsOf(ctx: ServerContext, ownerId: string): void {
  transaction(ctx, () => {
    releasePlaces(ctx, ownerId);
    for (const { id } of openJobsOf(ctx.db, ownerId)) cancelJob(ctx, id);
    deleteJobRows(ctx.db, ownerId);
    deleteMessagesIn(ctx.db, ownerId);
  });
}
