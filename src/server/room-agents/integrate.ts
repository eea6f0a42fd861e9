import { once } from 'node:events';
import type { IntegrationResult } from '../../common/api/room-agents';
import { isFailure } from '../../common/failure-codes';
import { githubTokenOn } from '../agent-workspace/github-token-on';
import { preparedRepo, prepareRepo } from '../agent-workspace/prepared-repos';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { conflict, Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { pullRequestsOf } from '../github/pull-requests';
import { workspaceRepository } from '../github/repository';
import { createHostedMachine, wakeHosted } from '../hosted/hosted';
import { deliveryAbsence } from '../jobs/absence';
import { outlast } from '../jobs/outage';
import { isAway } from '../machines/away';
import { MachineAway, machineLink } from '../machines/link';
import { type AtWork, agentsAtWork } from '../rooms/at-work';
import { baseOf } from '../rooms/base-of';
import { broadcastAgents } from '../rooms/info';
import { type StoredJob, shownJob } from '../rooms/integration-job';
import { personBehind } from '../rooms/person-behind';
import { type RoomAccess, type RoomRow, requireActive, requireRoomRole, roomById, updateRoom } from '../rooms/room';
import { insertSeat, pullOwnerOf, type SeatRow, seatOf, seatsOf, updateSeat } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { runEngine } from '../runs/engine';
import { addMessage, roomChannel, toChannel } from '../runs/messages';
import { latestRunOf, type RunEnd } from '../runs/run';
import { openFocusOf } from './focus';
import { requireFree, startAgent } from './messaging';
import { noteRunsIn } from './own-pulls';
import { type PushedWork, pushWork } from './push-work';

/** What a page is told about bringing an agent's work together with the others'. */
const IDLE: StoredJob = { status: 'idle', queue: [] };
const jobOf = (room: RoomRow): StoredJob => (room.integration_job ? JSON.parse(room.integration_job) : IDLE);

function saveJob(ctx: ServerContext, roomId: string, job: StoredJob): void {
  const text = JSON.stringify({ isOwed: jobOf(roomById(ctx.db, roomId)!).isOwed, ...job });
  updateRoom(ctx.db, roomId, { integration_job: text });
  const room = roomById(ctx.db, roomId)!;
  toChannel(ctx, roomChannel(roomId)).emit('integration-updated', {
    roomId,
    ...(room.integration_branch && { branch: room.integration_branch }),
    ...(room.integration_pr_url && { prUrl: room.integration_pr_url }),
    ...(room.integration_agent_id && { integratorAgentId: room.integration_agent_id }),
    job: shownJob(text),
  });
}

function noteOwed({ db }: ServerContext, roomId: string, isOwed: boolean): void {
  updateRoom(db, roomId, { integration_job: JSON.stringify({ ...jobOf(roomById(db, roomId)!), isOwed }) });
}

/** Pushes what the agent has done, where there must be something to go on with. */
async function pushSomeWork(ctx: ServerContext, room: RoomRow, seat: SeatRow, message: string): Promise<PushedWork> {
  const work = await pushWork(ctx, room, seat, message);
  // Taking back what the others have already is something to them.
  const isSome = work.isToOffer || (work.hasWork && room.integration_pr_url !== null);
  if (!isSome) throw conflict(`${seat.label} has changed nothing yet.`);
  return work;
}

interface PullRequestText {
  title: string;
  body: string;
}

async function openPullRequest(
  ctx: ServerContext,
  room: RoomRow,
  seat: SeatRow,
  { branch: head, base }: PushedWork,
  text: PullRequestText,
): Promise<string> {
  const owner = pullOwnerOf(seat);
  const prUrl = await pullRequestsOf(ctx, room.org_id, seat.repo_url!).open({ ...text, head, base, owner });
  updateSeat(ctx.db, seat.id, { pr_url: prUrl });
  broadcastAgents(ctx, room.id);
  return prUrl;
}

const ownWork = (room: RoomRow, seat: SeatRow): PullRequestText => ({
  title: `${room.name}: ${seat.label}`,
  body: `Made by ${seat.label} in the Nuvra session “${room.name}”.`,
});

/** Opens the agent's own pull request, or finds it. Its chat says where a new one is, and any that somebody asks for. */
async function offerOwnWork(
  ctx: ServerContext,
  room: RoomRow,
  seat: SeatRow,
  work: PushedWork,
  isAskedFor: boolean,
): Promise<string> {
  // Before its push it may have been on another branch, with another pull request.
  const { pr_url: former } = seatOf(ctx.db, room.id, seat.id);
  const prUrl = await openPullRequest(ctx, room, seat, work, ownWork(room, seat));
  noteRunsIn(ctx.db, seat, prUrl, former);
  if (isAskedFor || prUrl !== seat.pr_url) {
    note(ctx, seat, `The work of ${seat.label} is in its pull request: ${prUrl}`);
  }
  return prUrl;
}

/** What follows from an agent having ended its work: the cloud's pull request, or the next branch to bring in. */
export async function afterWork(ctx: ServerContext, seat: SeatRow, end: RunEnd): Promise<void> {
  const room = roomById(ctx.db, seat.room_id)!;
  if (seat.kind === 'integrator') return afterMerge(ctx, room, seat, end);
  // Whatever works there by now ends with a delivery of its own.
  if (!seat.owes_pr || atWorkIn(ctx, seat).length > 0) return;
  if (end.outcome === 'done') return openOwedPullRequest(ctx, room, seat);
  updateSeat(ctx.db, seat.id, { owes_pr: 0 });
  const why = `${seat.label} went on working before it was pushed, and didn’t finish that.`;
  const hint = seat.status === 'stopped' ? '' : ' “Integrate” takes all that is there now.';
  note(ctx, seat, `Finished work isn’t in a pull request yet: ${why}${hint}`);
}

/** The agents whose own work is on its way out. */
const offering = perServer(() => new Set<string>());

async function openOwedPullRequest(ctx: ServerContext, room: RoomRow, seat: SeatRow, isLate = false): Promise<void> {
  const { db } = ctx;
  // Whoever is at it takes along what has come since.
  if (offering(ctx).has(seat.id)) return;
  offering(ctx).add(seat.id);
  const latestRun = () => latestRunOf(db, room.id, seat.id)?.id;
  let pushedRun = latestRun();
  let isNews = isLate || !seat.pr_url;
  try {
    const isDone = await outlastAbsence(ctx, room, seat, async () => {
      // While GitHub was away the agent may have gone on, and ends with a delivery of its own.
      if (!seatOf(db, room.id, seat.id).owes_pr || atWorkIn(ctx, seat).length > 0) return false;
      pushedRun = latestRun();
      const work = await pushWork(ctx, room, seat, openFocusOf(db, seat) || ownWork(room, seat).title);
      // A try that was cut off may have pushed.
      isNews ||= work.isNew;
      if (work.isToOffer && isNews) await offerOwnWork(ctx, room, seatOf(db, room.id, seat.id), work, false);
      return true;
    });
    if (!isDone) return;
  } catch (error) {
    // The next server goes on with it.
    if (!ctx.isOpen()) return;
    if (!(error instanceof Failure)) throw error;
    if (!roomById(db, room.id)) return;
    note(ctx, seat, `The pull request couldn’t be opened. ${error.message}`);
  } finally {
    offering(ctx).delete(seat.id);
  }
  const hasGoneOn = latestRun() !== pushedRun && atWorkIn(ctx, seat).length === 0;
  if (hasGoneOn) await openOwedPullRequest(ctx, room, seat);
  else updateSeat(db, seat.id, { owes_pr: 0 });
}

/** Opens the pull requests that a restart has held up. */
export function openOwedPullRequests(ctx: ServerContext): void {
  const seats = ctx.db.prepare<[], SeatRow>('SELECT * FROM seats WHERE owes_pr = 1').all();
  for (const seat of seats) {
    if (atWorkIn(ctx, seat).length > 0) continue;
    openOwedPullRequest(ctx, roomById(ctx.db, seat.room_id)!, seat, true).catch((error) =>
      console.error('[server] pull request', error),
    );
  }
}

const note = (ctx: ServerContext, { room_id: roomId, id: agentId }: Pick<SeatRow, 'room_id' | 'id'>, content: string) =>
  addMessage(ctx, { roomId, agentId, role: 'system', content });

/** Refuses what can't be integrated now, or not by this person. */
export function requireIntegrable(ctx: ServerContext, person: Person, roomId: string, agentId: string) {
  const access = requireRoomRole(ctx.db, person, roomId, 'manage');
  requireActive(access);
  const seat = seatOf(ctx.db, roomId, agentId);
  if (seat.kind === 'integrator') throw conflict('This agent brings the others’ work together itself.');
  if (!seat.repo_url || !seat.branch) throw conflict(`${seat.label} has no repository with a branch of its own.`);
  requireFree(seat);
  return { access, seat };
}

/** Brings an agent's work on its way into the repository: alone as its own pull request, else together with the others'. */
export async function integrateAgent(
  ctx: ServerContext,
  person: Person,
  roomId: string,
  agentId: string,
): Promise<IntegrationResult> {
  const { access, seat } = requireIntegrable(ctx, person, roomId, agentId);
  const job = jobOf(roomById(ctx.db, roomId)!);
  const entry = { sourceAgentId: seat.id, sourceLabel: seat.label, personId: person.id };
  if (job.status === 'running') {
    const isThere = job.sourceAgentId === seat.id || job.queue.some(({ sourceAgentId }) => sourceAgentId === seat.id);
    if (!isThere) saveJob(ctx, roomId, { ...job, queue: [...job.queue, entry] });
    return { status: 'queued', queuedBehind: { label: job.sourceLabel! }, ...shownState(ctx, roomId) };
  }
  const [neighbour] = atWorkIn(ctx, seat);
  if (neighbour) {
    saveJob(ctx, roomId, { ...IDLE, queue: [entry] });
    goOn(ctx, roomId);
    return { status: 'queued', queuedBehind: { label: neighbour.label }, ...shownState(ctx, roomId) };
  }
  if (isAlone(ctx, roomId)) {
    const work = await pushSomeWork(ctx, access.room, seat, ownWork(access.room, seat).title);
    const prUrl = await offerOwnWork(ctx, access.room, seat, work, true);
    return { ...shownState(ctx, roomId), status: 'pr_ready', prUrl };
  }
  saveJob(ctx, roomId, { ...entry, status: 'running', queue: job.queue });
  try {
    await merge(ctx, person, access, seat);
  } catch (error) {
    goOn(ctx, roomId);
    throw error;
  }
  return { status: 'running', ...shownState(ctx, roomId) };
}

const isAlone = ({ db }: ServerContext, roomId: string): boolean =>
  seatsOf(db, roomId).filter(({ kind, status }) => kind === null && status !== 'stopped').length === 1;

/** Everybody whose half-finished files would be pushed along with the agent's. */
const atWorkIn = (ctx: ServerContext, seat: SeatRow): AtWork[] =>
  seat.machine_id ? agentsAtWork(ctx, seat.room_id, seat.machine_id, seat.repo_path!) : [];

/** Waits for everybody who works in the agent's folder, and says so. */
async function untilFolderIsFree(ctx: ServerContext, seat: SeatRow): Promise<void> {
  for (let tries = 0; ; tries++) {
    const [neighbour] = atWorkIn(ctx, seat);
    if (!neighbour) return;
    const who = neighbour.agentId === seat.id ? 'its end' : `${neighbour.label}, who works in the same folder`;
    if (tries === 0) note(ctx, seat, `Bringing in the work of ${seat.label} waits for ${who}.`);
    await once(ctx.events, 'run-ended');
  }
}

function shownState({ db }: ServerContext, roomId: string): Omit<IntegrationResult, 'status'> {
  const room = roomById(db, roomId)!;
  return {
    ...(room.integration_branch && { integrationBranch: room.integration_branch }),
    ...(room.integration_pr_url && { prUrl: room.integration_pr_url }),
    ...(room.integration_agent_id && { integratorAgentId: room.integration_agent_id }),
    ...(room.integration_job && { job: shownJob(room.integration_job) }),
  };
}

/** Has the integrator take an agent's branch in; a new one gets a checkout on the same machine. */
async function merge(ctx: ServerContext, person: Person, access: RoomAccess, source: SeatRow): Promise<void> {
  const { db } = ctx;
  const { room } = access;
  const work = await pushSomeWork(ctx, room, source, `Work of ${source.label}`);
  // One that somebody stopped never works again, so another takes its place.
  const known = seatsOf(db, room.id).find(({ id, status }) => id === room.integration_agent_id && status !== 'stopped');
  if (known && known.repo_url !== source.repo_url) {
    throw conflict(`${source.label} works on another repository than the session’s integration branch.`);
  }
  const integrator = known ?? (await createIntegrator(ctx, person, room, source));
  runEngine(ctx).requireMachine(integrator.machine_id, person.id);
  requireFree(integrator);
  const branch = await readyToMerge(ctx, room, integrator);
  if (await offerEarlierMerge(ctx, room, integrator, branch, source, work.sha)) return goOn(ctx, room.id);
  // The machines may have taken their time.
  requireActive(requireRoomRole(db, person, room.id, 'manage'));
  requireFree(seatOf(db, room.id, integrator.id));
  transaction(ctx, () => {
    note(ctx, integrator, `Bringing in the work of ${source.label} (\`${work.branch}\`).`);
    saveJob(ctx, room.id, { ...jobOf(roomById(db, room.id)!), isMerging: true, isOwed: false, sourceSha: work.sha });
    startAgent(ctx, person, access, integrator, {
      prompt: `Merge the work of another agent into the branch ${branch}, on which you are.

1. Fetch from origin, and merge origin/${work.branch} into ${branch}. If an earlier merge was left unfinished, finish or abort that first.
2. Where the two conflict, keep what both sides meant to do. Read the code around it before you decide.
3. Check that the result still builds and passes its tests, as far as the repository tells how.
4. Commit the merge. Don’t squash or rebase, don’t push, and change nothing that has to do with neither side.

If the two can’t be brought together, abort the merge. Then say in a few sentences what came together and what you had to decide.`,
      mode: 'agent',
      details: {},
      focus: `Merging ${source.label}`,
    });
  });
}

/**
 * Gives the integrator's clone the history that a merge needs. Once its pull request was merged, it begins again from the
 * base. Answers the branch that it is on.
 */
async function readyToMerge(ctx: ServerContext, room: RoomRow, integrator: SeatRow): Promise<string> {
  const { db } = ctx;
  const branch = integrator.branch!;
  if (integrator.runtime === 'cloud') await wakeHosted(ctx, integrator, room.org_id);
  const machine = seatMachine(db, integrator, room);
  const fetch = { repoPath: integrator.repo_path!, action: 'fetch' as const, history: true };
  const token = githubTokenOn(ctx, machine, room.org_id);
  await machineLink(ctx).request(machine.id, 'worker:workspace-git-action', { ...fetch, ...token });
  if (!(await pullRequestsOf(ctx, room.org_id, integrator.repo_url!).mergedFrom(branch))) return branch;
  const next = await pushWork(ctx, room, integrator, 'What the last merge left');
  updateRoom(db, room.id, { integration_branch: next.branch, integration_pr_url: null });
  return next.branch;
}

/** A place of the integrator's own: a checkout of the same repository on the same machine, or on the server. */
async function placeFor(ctx: ServerContext, person: Person, room: RoomRow, source: SeatRow, agentId: string) {
  if (source.runtime === 'cloud') {
    const { machineId, folder } = createHostedMachine(ctx, agentId, person.id);
    return { machineId, path: folder, branch: `nuvra/${agentId.slice(-8)}` };
  }
  const machine = seatMachine(ctx.db, source, room);
  const startingRef = await baseOf(ctx, room.org_id, source);
  const path = await prepareRepo(ctx, machine, { repoUrl: source.repo_url!, startingRef, orgId: room.org_id });
  return { machineId: machine.id, path, branch: preparedRepo(ctx.db, machine.id, path)!.branch };
}

async function createIntegrator(ctx: ServerContext, person: Person, room: RoomRow, source: SeatRow): Promise<SeatRow> {
  const { db } = ctx;
  const id = newId('agt_');
  const place = await placeFor(ctx, person, room, source, id);
  transaction(ctx, () => {
    insertSeat(db, {
      id,
      room_id: room.id,
      label: 'Integrator',
      kind: 'integrator',
      backend: source.backend,
      runtime: source.runtime,
      auth_mode: source.auth_mode,
      model_id: source.model_id,
      machine_id: place.machineId,
      repo_path: place.path,
      repo_url: source.repo_url,
      starting_ref: source.starting_ref,
      branch: place.branch,
      created_by: person.id,
    });
    updateRoom(db, room.id, { integration_agent_id: id, integration_branch: place.branch, integration_pr_url: null });
    // The page turns to the new agent as soon as it has the answer.
    broadcastAgents(ctx, room.id);
  });
  return seatOf(db, room.id, id);
}

/** Pushes what the integrator has merged. Its pull request is answered too if the source's commit is in it. */
async function offerMerge(
  ctx: ServerContext,
  room: RoomRow,
  integrator: SeatRow,
  { sourceLabel, sourceSha }: Pick<StoredJob, 'sourceLabel' | 'sourceSha'>,
): Promise<{ branch: string; prUrl?: string }> {
  const work = await pushWork(ctx, room, integrator, `Merge the work of ${sourceLabel}`);
  const github = workspaceRepository(ctx, room.org_id, integrator.repo_url!);
  if (!(await github.contains(work.branch, sourceSha ?? ''))) return { branch: work.branch };
  const text = { title: room.name, body: `The work of the agents in the Nuvra session “${room.name}”.` };
  return { branch: work.branch, prUrl: await openPullRequest(ctx, room, integrator, work, text) };
}

function noteMerge(
  ctx: ServerContext,
  integrator: SeatRow,
  sourceLabel: string | undefined,
  { branch, prUrl }: { branch: string; prUrl: string },
): void {
  updateRoom(ctx.db, integrator.room_id, { integration_branch: branch, integration_pr_url: prUrl });
  note(ctx, integrator, `The work of ${sourceLabel} is in: ${prUrl}`);
}

/**
 * Whether the integrator had merged this work already, and only its push or the pull request was refused. Then that is
 * made up for, since another run would be paid for again. A refusal that still stands is thrown: no run changes it.
 */
async function offerEarlierMerge(
  ctx: ServerContext,
  room: RoomRow,
  integrator: SeatRow,
  branch: string,
  source: SeatRow,
  sourceSha: string,
): Promise<boolean> {
  // What a run left that was cut off is for the next one to look at.
  if (latestRunOf(ctx.db, room.id, integrator.id)?.state !== 'done') return false;
  const isSettled = jobOf(roomById(ctx.db, room.id)!).isOwed === false;
  const github = workspaceRepository(ctx, room.org_id, integrator.repo_url!);
  if (isSettled && !(await github.contains(branch, sourceSha))) return false;
  try {
    const merged = await offerMerge(ctx, room, integrator, { sourceLabel: source.label, sourceSha });
    if (!merged.prUrl) return false;
    noteMerge(ctx, integrator, source.label, { branch: merged.branch, prUrl: merged.prUrl });
    noteOwed(ctx, room.id, false);
    return true;
  } catch (error) {
    if (isFailure(error, 'needs_run')) return false;
    throw error;
  }
}

/** Stops here when this server does: the next one goes on. */
const untilNextServer = async (ctx: ServerContext) => !ctx.isOpen() && new Promise(() => {});

/**
 * Delivers what an agent has finished. While its machine is away or GitHub out of reach that waits, since doing it again
 * would cost another run. Its own pull request is promised then, and comes also when the agent is stopped meanwhile.
 */
function outlastAbsence<T>(ctx: ServerContext, room: RoomRow, seat: SeatRow, deliver: () => Promise<T>): Promise<T> {
  let rests = 0;
  const told = new Set<string>();
  const tell = (text: string) => {
    if (!told.has(text)) note(ctx, seat, text);
    told.add(text);
  };
  const wait = async <R>(work: Promise<R>): Promise<R> => {
    const result = await work;
    await untilNextServer(ctx);
    const now = roomById(ctx.db, room.id);
    if (now && seat.kind !== 'integrator') return result;
    if (now?.status !== 'active') throw conflict('The session was stopped meanwhile.');
    // Others wait behind it, and may go on with another integrator.
    if (seatOf(ctx.db, room.id, seat.id).status === 'stopped') {
      throw conflict(`${seat.label} was stopped before that was pushed.`);
    }
    return result;
  };
  return outlast(ctx, deliver, {
    wait,
    follows: 'What the agent has finished is pushed',
    async untilBack(error) {
      if (!(error instanceof MachineAway)) return false;
      // One that is there and takes too long is no outage.
      if (error.status === 504 && !isAway(ctx, seat.machine_id)) throw error;
      // On this server it rests when it is stopped, and the next try wakes it.
      if (seat.runtime === 'cloud') return ++rests === 1;
      // It may be back already.
      await wait(machineLink(ctx).comesBack(seat.machine_id!));
      if (isAway(ctx, seat.machine_id)) tell(deliveryAbsence(ctx, seat.machine_id!));
      return true;
    },
    onDelay: tell,
  });
}

/** The rooms of which a merge is on its way out. */
const delivering = perServer(() => new Set<string>());

/** The integrator is done with a branch: what came of it is pushed and offered, and the next one follows. */
async function afterMerge(ctx: ServerContext, room: RoomRow, seat: SeatRow, { outcome, error }: RunEnd): Promise<void> {
  const job = jobOf(room);
  // People may also talk to it, and have it merge something.
  if (!job.isMerging) return noteOwed(ctx, room.id, true);
  // While that waits there is time for it.
  if (delivering(ctx).has(room.id)) return;
  delivering(ctx).add(room.id);
  const leaveOut = (why: string) => note(ctx, seat, `The work of ${job.sourceLabel} was left out. ${why}`);
  try {
    if (outcome !== 'done') {
      leaveOut(error ?? `${seat.label} was stopped before it had merged it.`);
      return;
    }
    const { branch, prUrl } = await outlastAbsence(ctx, room, seat, () => offerMerge(ctx, room, seat, job));
    if (prUrl) noteMerge(ctx, seat, job.sourceLabel, { branch, prUrl });
    else leaveOut(`${seat.label} ended without having merged it into ${branch}.`);
  } catch (error) {
    const now = roomById(ctx.db, room.id);
    if (now) noteOwed(ctx, room.id, true);
    if (!(error instanceof Failure)) throw error;
    if (!now) return;
    const isKept = now.status === 'active' && seatOf(ctx.db, room.id, seat.id).status !== 'stopped';
    const hint = isKept && !isFailure(error, 'needs_run') ? ' “Integrate” tries that again, without another run.' : '';
    const [sentence, ...words] = error.message.trim().split('\n');
    const ofGit = words.length > 0 ? `\n\n\`\`\`\n${words.join('\n')}\n\`\`\`` : '';
    leaveOut(`${sentence}${hint}${ofGit}`);
  } finally {
    delivering(ctx).delete(room.id);
    if (roomById(ctx.db, room.id)) await nextJob(ctx, room.id);
  }
}

/** Whether the integrator has done its part, and only the push was cut off. */
const isMerged = (db: Database, room: RoomRow): boolean =>
  jobOf(room).isMerging === true && latestRunOf(db, room.id, room.integration_agent_id ?? '')?.state === 'done';

/** Goes on with what a restart has cut off after the integrator's end. */
export function finishMerges(ctx: ServerContext): void {
  const rooms = ctx.db
    .prepare<[], RoomRow>("SELECT * FROM rooms WHERE json_extract(integration_job, '$.isMerging')")
    .all()
    .filter((room) => isMerged(ctx.db, room));
  for (const room of rooms) {
    const integrator = seatOf(ctx.db, room.id, room.integration_agent_id!);
    afterMerge(ctx, room, integrator, { kind: 'end', outcome: 'done' }).catch((error) =>
      console.error('[server] integration', error),
    );
  }
}

/** Goes on with the next agent that waits; one that can’t be merged now is passed over with a word. */
async function nextJob(ctx: ServerContext, roomId: string): Promise<void> {
  const { db } = ctx;
  const [next, ...queue] = jobOf(roomById(db, roomId)!).queue;
  if (!next) return saveJob(ctx, roomId, IDLE);
  saveJob(ctx, roomId, { ...next, status: 'running', queue });
  try {
    await untilFolderIsFree(ctx, seatOf(db, roomId, next.sourceAgentId));
    const person = personBehind(db, next.personId);
    const access = requireRoomRole(db, person, roomId, 'manage');
    requireActive(access);
    const seat = seatOf(db, roomId, next.sourceAgentId);
    requireFree(seat);
    if (isAlone(ctx, roomId)) {
      const work = await pushSomeWork(ctx, access.room, seat, ownWork(access.room, seat).title);
      await offerOwnWork(ctx, access.room, seat, work, true);
      await nextJob(ctx, roomId);
    } else {
      await merge(ctx, person, access, seat);
    }
  } catch (error) {
    if (!(error instanceof Failure)) console.error('[server] integration', error);
    const reason = error instanceof Failure ? error.message : 'Try it again.';
    note(
      ctx,
      { room_id: roomId, id: next.sourceAgentId },
      `The work of ${next.sourceLabel} couldn’t be brought in. ${reason}`,
    );
    await nextJob(ctx, roomId);
  }
}

/** Whoever has asked for one agent's work doesn't wait for the next one's. */
const goOn = (ctx: ServerContext, roomId: string): void =>
  void nextJob(ctx, roomId).catch((error) => console.error('[server] integration', error));

/** A job whose run nobody knows any more has ended with the server, and those that waited behind it. */
export function settleIntegrations(ctx: ServerContext): void {
  const rooms = ctx.db
    .prepare<[], RoomRow>(
      `SELECT * FROM rooms r WHERE json_extract(integration_job, '$.status') = 'running'
         AND (json_extract(integration_job, '$.isMerging') IS NULL
           OR NOT EXISTS (SELECT 1 FROM runs WHERE agent_id = r.integration_agent_id AND ended_at IS NULL))`,
    )
    .all()
    .filter((room) => !isMerged(ctx.db, room));
  for (const room of rooms) {
    const { sourceAgentId, sourceLabel, queue } = jobOf(room);
    for (const lost of [{ sourceAgentId: sourceAgentId!, sourceLabel }, ...queue]) {
      const content = `The work of ${lost.sourceLabel} couldn’t be brought in: the server was restarted. Try it again.`;
      note(ctx, { room_id: room.id, id: lost.sourceAgentId }, content);
    }
    saveJob(ctx, room.id, IDLE);
  }
}
