import { once } from 'node:events';
import { type Delivered, pushCheckout, readCheckout } from '../agent-workspace/push-checkout';
import type { ServerContext } from '../core/app';
import { transaction } from '../core/transaction';
import { pullRequestsOf } from '../github/pull-requests';
import { workspaceRepository } from '../github/repository';
import { isAway } from '../machines/away';
import { MachineAway, machineLink } from '../machines/link';
import { type MachineRow, machineById } from '../machines/machine';
import { runIdsOf } from '../runs/run';
import { bytesOf, mimeOf } from '../uploads/artifact-file';
import { listPublished } from '../uploads/artifacts';
import { deliveryAbsence } from './absence';
import { explainGitFailure } from './git-failure';
import { forgetDeliveries, jobById, updateJob } from './job';
import { withoutSecrets } from './keys';
import { outlastOutages, reportDelay } from './outage';
import { emitJobEvent, type JobEnd, JobFailure, ownerOf } from './owner';
import { type PlaceRow, placeOfWork, updatePlace, whereIn } from './place-row';
import { reachMachine, type Step } from './step';
import { endJob, replyOf } from './transitions';
import { queueSignal } from './wake';

/** Does with the finished work what its owner wants, and ends the job. Can be repeated from any point. */
export const deliverJob = (ctx: ServerContext, step: Step): Promise<void> =>
  outlastOutages(
    ctx,
    step,
    async () => endJob(ctx, step.job.id, { outcome: 'done', ...(await deliver(ctx, step)) }),
    async () => {
      const isMachineAway = isAway(ctx, step.job.machine_id);
      if (isMachineAway) await untilBack(ctx, step);
      return isMachineAway;
    },
  );

/** Waits for as long as the job's machine is away. The queue is woken when it is back or removed, or the job has ended. */
async function untilBack(ctx: ServerContext, { job, wait }: Step): Promise<void> {
  const machineId = job.machine_id!;
  await wait(machineLink(ctx).comesBack(machineId));
  if (isAway(ctx, machineId)) reportDelay(ctx, job, 'away', deliveryAbsence(ctx, machineId));
  while (isAway(ctx, machineId)) await wait(once(queueSignal(ctx), 'wake'));
}

/** Answers the pull request, where there is to be one and the branch has work. */
async function deliver(ctx: ServerContext, step: Step): Promise<Pick<JobEnd, 'prUrl' | 'prText'>> {
  const { job, wait } = step;
  const place = placeOfWork(ctx.db, job)!;
  const readFile = (path: string) => readPlaceFile(ctx, step, place, path);
  const reply = replyOf(ctx, job);
  const listArtifacts = async () => {
    // Its words are here, and worth more than nothing.
    if (!machineById(ctx.db, place.machine_id)) return [];
    const { id } = await reachWork(ctx, step, place);
    // After an approval the agent goes on in another run.
    const runIds = runIdsOf(ctx.db, job.owner_id, job.agent_id);
    const run = { runIds, machine_id: id, folder: place.folder! };
    return (await wait(listPublished(ctx, run, [reply], () => {}))).map(({ path }) => path);
  };
  const delivery = await wait(ownerOf(ctx, job).delivery(job, { reply, readFile, listArtifacts }));
  if (!delivery || !job.repo_url) return {};

  const pushed = await push(ctx, step, place, delivery.commitMessage);
  if (!pushed.isToOffer || !delivery.pullRequest) return {};
  const { title, replaces, isRevised, mergedSha } = delivery.pullRequest;
  if (mergedSha?.startsWith(pushed.sha)) return {};
  const body = withoutSecrets(ctx, job, delivery.pullRequest.body);
  const pulls = pullRequestsOf(ctx, job.org_id, job.repo_url);
  const prUrl = await wait(
    pulls.open({
      head: pushed.branch,
      base: job.starting_ref!,
      title: withoutSecrets(ctx, job, title),
      body,
      owner: { origin: job.origin, ownerId: job.owner_id, personId: job.person_id },
    }),
  );
  const isNews = isRevised || jobById(ctx.db, job.id)!.has_changes === 1;
  const isOurs =
    isNews && (await wait(pulls.updateText(prUrl, { body, replaces: withoutSecrets(ctx, job, replaces) })));
  return { prUrl, ...(isOurs && { prText: body }) };
}

/** The machine with the finished work. If it was removed, people are told where to find that. */
async function reachWork(ctx: ServerContext, step: Step, place: PlaceRow): Promise<MachineRow> {
  if (machineById(ctx.db, place.machine_id)) return reachMachine(ctx, step, place);
  const where = `It is still there, ${whereIn(place)}.`;
  throw new JobFailure(
    'lost',
    `The agent has finished, but its machine was removed before the work was fetched. ${where}`,
  );
}

async function push(ctx: ServerContext, step: Step, place: PlaceRow, message: string): Promise<Delivered> {
  const { db } = ctx;
  const { job, wait } = step;
  const checkout = { machine: await reachWork(ctx, step, place), folder: place.folder! };
  const { commits } = await wait(readCheckout(ctx, checkout));
  // Noted once, since a try that was cut off may have pushed.
  if (jobById(db, job.id)!.head_before === null) {
    const head = await wait(workspaceRepository(ctx, job.org_id, job.repo_url!).headOf(job.branch!));
    updateJob(db, job.id, { head_before: head ?? '' });
  }
  const pushed = await wait(
    pushCheckout(ctx, checkout, {
      orgId: job.org_id,
      repoUrl: job.repo_url!,
      isOwnClone: true,
      branch: job.branch!,
      base: job.starting_ref!,
      message: withoutSecrets(ctx, job, message),
    }).catch((error) => explainGitFailure(ctx, job, error)),
  );
  transaction(ctx, () => {
    const { has_changes: isKnown, head_before: before } = jobById(db, job.id)!;
    if (pushed.leftOut && !isKnown) emitJobEvent(ctx, job, { kind: 'left_out', text: pushed.leftOut });
    updatePlace(db, place.id, { is_unpushed: 0, ...(pushed.hasWork && { has_work: 1 }) });
    // The agent may have pushed by itself, or this server before a restart. Where the folder stood
    // still, it was somebody else.
    const hasMoved = commits[0] !== undefined && !before?.startsWith(commits[0].sha);
    const isNews = pushed.isNew || (hasMoved && pushed.sha !== before);
    if (isKnown || !pushed.hasWork || !isNews) return;
    updateJob(db, job.id, { has_changes: 1 });
    // What waits at other places doesn't know of this.
    forgetDeliveries(db, job.owner_id, job.agent_id);
    emitJobEvent(ctx, job, { kind: 'pushed' });
  });
  return pushed;
}

async function readPlaceFile(ctx: ServerContext, step: Step, place: PlaceRow, path: string) {
  const machine = await reachWork(ctx, step, place);
  // Agents also name their files by the whole path.
  const inside = path.startsWith(`${place.folder}/`) ? path.slice(place.folder!.length + 1) : path;
  const read = machineLink(ctx)
    .request(machine.id, 'worker:workspace-file', { repoPath: place.folder!, path: inside, whole: {} })
    .then(
      ({ file }) => {
        const bytes = bytesOf(file);
        return bytes && { mime: mimeOf(file), bytes };
      },
      (error) => (error instanceof MachineAway ? Promise.reject(error) : null),
    );
  return step.wait(read);
}
