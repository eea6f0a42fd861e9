/** Every change of a swarm's status, with what follows from it. */

import { notificationPreview } from '../../common/notification-preview';
import { isActiveSwarmStatus, type SwarmPauseReason, type SwarmStatus, swarmPause } from '../../common/swarms';
import type { ServerContext } from '../core/app';
import { openJobsOf } from '../jobs/job';
import { releasePlaces } from '../jobs/place';
import { isFromAfar } from '../jobs/place-row';
import { cancelJob } from '../jobs/transitions';
import { isAway } from '../machines/away';
import type { NewNotice } from '../notices/notice';
import { notify, settleNotices } from '../notices/notify';
import { isManager, membersOf } from '../workspaces/workspace-of';
import { orchestratorOf, reviveAgent } from './agent';
import { swarmClock } from './clock';
import { type SwarmRow, updateSwarm } from './swarm';

const MAX_NOTICE = 200;

/** Its creator and whoever runs it. With both gone, those who can still do something about it. */
function followersOf(ctx: ServerContext, { org_id, creator_id, runner_id }: SwarmRow): string[] {
  const members = membersOf(ctx, org_id);
  const own = members.filter(({ userId }) => userId === creator_id || userId === runner_id);
  return (own.length > 0 ? own : members.filter(isManager)).map(({ userId }) => userId);
}

export function notifyFollowers(
  ctx: ServerContext,
  swarm: SwarmRow,
  kind: NewNotice['kind'],
  what: string,
  text: string,
) {
  const { id, org_id: orgId } = swarm;
  const [title, body] = [`${what}: ${swarm.title}`, notificationPreview(text, MAX_NOTICE)];
  notify(ctx, followersOf(ctx, swarm), {
    kind,
    title,
    body,
    roomName: 'Swarms',
    href: `/swarms/${id}`,
    orgId,
    subjectId: id,
  });
}

/** Calls off the cycles whose agent hasn't begun. Their reasons stay, so they come again. */
export function cancelWaitingCycles(ctx: ServerContext, swarmId: string): void {
  for (const { id, step, worked_run_id } of openJobsOf(ctx.db, swarmId)) {
    if (!worked_run_id && (step === 'waiting' || step === 'preparing')) cancelJob(ctx, id);
  }
}

/** Calls off all of them. What is delivered from a former place goes on, unless that is the `next` one. */
export function cancelCycles(ctx: ServerContext, swarmId: string, next?: Pick<SwarmRow, 'machine_id'>): void {
  for (const job of openJobsOf(ctx.db, swarmId)) {
    if (!isFromAfar(ctx.db, job) || job.machine_id === next?.machine_id) cancelJob(ctx, job.id);
  }
}

/** From now on the swarm waits for a person, if it didn't already. */
const heldFrom = (ctx: ServerContext, { held_at }: SwarmRow) => ({ held_at: held_at ?? swarmClock(ctx).now() });

/** The deadline, moved by the time for which the swarm has waited. */
function releasedDeadline(ctx: ServerContext, swarm: SwarmRow): Partial<SwarmRow> {
  const { deadline_at: before, warned_deadline: warned, held_at } = swarm;
  if (held_at === null || before === null) return {};
  const deadline_at = before + Math.max(0, swarmClock(ctx).now() - held_at);
  const warned_deadline = warned === before ? deadline_at : warned;
  // A server that has just been off would give it the same time once more.
  return { held_at: null, seen_at: Date.now(), deadline_at, warned_deadline };
}

/** A server that notes nothing for longer was off, or its computer slept. */
const MAX_SILENCE_MS = 3 * 60_000;

/** What to change so that the time of a swarm that is at work stands still while its machine or this server does. */
export function followMachine(ctx: ServerContext, swarm: SwarmRow): Partial<SwarmRow> {
  if (!isActiveSwarmStatus(swarm.status)) return {};
  const silence = swarm.seen_at === null ? 0 : Date.now() - swarm.seen_at;
  const wasOff = silence > MAX_SILENCE_MS;
  const seen = wasOff && { seen_at: Date.now() };
  const held_at = swarm.held_at ?? (wasOff ? swarmClock(ctx).now() - silence : null);
  if (!isAway(ctx, swarm.machine_id)) return { ...releasedDeadline(ctx, { ...swarm, held_at }), ...seen };
  return { ...(swarm.held_at === null && heldFrom(ctx, { ...swarm, held_at })), ...seen };
}

/** With a `text` the swarm has paused by itself, and people are told why. */
export function pauseSwarm(ctx: ServerContext, swarm: SwarmRow, reason: SwarmPauseReason, text?: string): void {
  updateSwarm(ctx.db, swarm.id, {
    status: 'paused',
    paused_in: swarm.status,
    stop_reason: reason,
    ...heldFrom(ctx, swarm),
  });
  const what = swarmPause(reason)?.endedBy === 'directive' ? 'Needs input' : 'Paused';
  if (text) notifyFollowers(ctx, swarm, 'review', what, text);
}

export function awaitApproval(ctx: ServerContext, swarm: SwarmRow, note: string): void {
  updateSwarm(ctx.db, swarm.id, { status: 'awaiting_approval', approval_note: note, ...heldFrom(ctx, swarm) });
  notifyFollowers(ctx, swarm, 'approval', 'Approve the build', note);
}

/** Lets a swarm go on that was paused or waited for approval. */
export function continueSwarm(ctx: ServerContext, swarm: SwarmRow, status: SwarmStatus = swarm.paused_in!): void {
  const released = status === 'awaiting_approval' ? {} : releasedDeadline(ctx, swarm);
  updateSwarm(ctx.db, swarm.id, { status, paused_in: null, stop_reason: null, stalls: 0, ...released });
  reviveAgent(ctx.db, orchestratorOf(ctx.db, swarm.id));
  if (status !== 'awaiting_approval') settleNotices(ctx, swarm.id);
}

const ENDINGS = {
  done: ['run_finished', 'Done'],
  stopped: ['run_finished', 'Stopped'],
  failed: ['run_failed', 'Failed'],
} as const;

interface Ending {
  status: keyof typeof ENDINGS;
  reason: string;
  /** For its people, who need none when one of them has stopped it. */
  text?: string;
}

/** Final. Cycles are aborted, but for that of an orchestrator which has declared the swarm done. */
export function endSwarm(ctx: ServerContext, swarm: SwarmRow, { status, reason, text }: Ending): void {
  const { db } = ctx;
  updateSwarm(db, swarm.id, { status, paused_in: null, held_at: null, stop_reason: reason, ended_at: Date.now() });
  const spared = status === 'done' && orchestratorOf(db, swarm.id).id;
  // First, since it names the folders of those that are at work.
  releasePlaces(ctx, swarm.id);
  for (const job of openJobsOf(db, swarm.id)) if (job.agent_id !== spared) cancelJob(ctx, job.id);
  settleNotices(ctx, swarm.id);
  const [kind, what] = ENDINGS[status];
  if (text) notifyFollowers(ctx, swarm, kind, what, text);
}
