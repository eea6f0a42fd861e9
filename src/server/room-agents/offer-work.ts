import { isFailure } from '../../common/failure-codes';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { pullBodyOf, setPullBody } from '../github/opened-pulls';
import { pullRequestsOf } from '../github/pull-requests';
import { deliveryAbsence } from '../jobs/absence';
import { outlast } from '../jobs/outage';
import { isAway } from '../machines/away';
import { MachineAway, machineLink } from '../machines/link';
import { agentsAtWork } from '../rooms/at-work';
import { broadcastAgents } from '../rooms/info';
import { type RoomRow, roomById } from '../rooms/room';
import { pullOwnerOf, type SeatRow, seatOf, updateSeat } from '../rooms/seat';
import { addMessage } from '../runs/messages';
import { latestRunOf } from '../runs/run';
import { noteRunsIn } from './own-pulls';
import { pullText } from './pull-text';
import { type PushedWork, pushWork } from './push-work';

/** A session may have been deleted while GitHub or a machine took their time. */
export const note = (ctx: ServerContext, { room_id, id }: Pick<SeatRow, 'room_id' | 'id'>, content: string) =>
  roomById(ctx.db, room_id) && addMessage(ctx, { roomId: room_id, agentId: id, role: 'system', content });

/** Everybody whose half-finished files would be pushed along with those of the agents. */
export const atWorkIn = (ctx: ServerContext, ...seats: (SeatRow | undefined)[]): string[] =>
  seats.flatMap((seat) => (seat?.machine_id ? agentsAtWork(ctx, seat.room_id, seat.machine_id, seat.repo_path!) : []));

/** Stops here when this server does: the next one goes on. */
export const untilNextServer = async (ctx: ServerContext) => !ctx.isOpen() && new Promise(() => {});

/** Pushes what the agent has done, where there must be something to go on with. */
export async function pushSomeWork(
  ctx: ServerContext,
  room: RoomRow,
  seat: SeatRow,
  message: string,
): Promise<PushedWork> {
  const work = await pushWork(ctx, room, seat, message);
  // Taking back what the others have already is something to them.
  const isSome = work.isToOffer || (work.hasWork && room.integration_pr_url !== null);
  if (!isSome) throw conflict(`${seat.label} has changed nothing yet.`);
  return work;
}

export async function openPullRequest(
  ctx: ServerContext,
  room: RoomRow,
  seat: SeatRow,
  { branch: head, base }: PushedWork,
  text: { title: string; body: string },
): Promise<string> {
  const pulls = pullRequestsOf(ctx, room.org_id, seat.repo_url!);
  const prUrl = await pulls.open({ ...text, head, base, owner: pullOwnerOf(seat) });
  updateSeat(ctx.db, seat.id, { pr_url: prUrl });
  broadcastAgents(ctx, room.id);
  const { body } = text;
  const before = pullBodyOf(ctx.db, prUrl);
  const isNews = before !== body;
  // What people have written there stays.
  if (isNews && (await pulls.updateText(prUrl, { body, replaces: before ?? body }))) setPullBody(ctx.db, prUrl, body);
  return prUrl;
}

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
  const prUrl = await openPullRequest(ctx, room, seat, work, pullText(ctx, seat, [former]));
  noteRunsIn(ctx.db, seat, prUrl, former);
  if (isAskedFor || prUrl !== seat.pr_url) {
    note(ctx, seat, `The work of ${seat.label} is in its pull request: ${prUrl}`);
  }
  return prUrl;
}

export async function offerAlone(ctx: ServerContext, room: RoomRow, seat: SeatRow): Promise<string> {
  const work = await pushSomeWork(ctx, room, seat, pullText(ctx, seat).title);
  return offerOwnWork(ctx, room, seat, work, true);
}

/**
 * Delivers what an agent has finished. While its machine is away or GitHub out of reach that waits, since doing it again
 * would cost another run. An agent’s own pull request is promised then, and comes also when it is stopped meanwhile.
 */
export function outlastAbsence<T>(
  ctx: ServerContext,
  seat: SeatRow,
  deliver: () => Promise<T>,
  requireWanted = () => {},
): Promise<T> {
  let rests = 0;
  const told = new Set<string>();
  const tell = (text: string) => {
    if (!told.has(text)) note(ctx, seat, text);
    told.add(text);
  };
  const wait = async <R>(work: Promise<R>): Promise<R> => {
    const result = await work;
    await untilNextServer(ctx);
    requireWanted();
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

/** The agents whose own work is on its way out. */
const offering = perServer(() => new Set<string>());

export async function openOwedPullRequest(ctx: ServerContext, seat: SeatRow, isLate = false): Promise<void> {
  const { db } = ctx;
  const room = roomById(db, seat.room_id)!;
  // Whoever is at it takes along what has come since.
  if (offering(ctx).has(seat.id)) return;
  offering(ctx).add(seat.id);
  const latestRun = () => latestRunOf(db, seat.room_id, seat.id)?.id;
  let pushedRun = latestRun();
  let isNews = isLate || !seat.pr_url;
  try {
    const isDone = await outlastAbsence(ctx, seat, async () => {
      // While GitHub was away the agent may have gone on, and ends with a delivery of its own.
      if (!seatOf(db, seat.room_id, seat.id).owes_pr || atWorkIn(ctx, seat).length > 0) return false;
      pushedRun = latestRun();
      const work = await pushWork(ctx, room, seat, pullText(ctx, seat).title);
      // A try that was cut off may have pushed.
      isNews ||= work.isNew;
      if (work.isToOffer && isNews) await offerOwnWork(ctx, room, seatOf(db, seat.room_id, seat.id), work, false);
      return true;
    });
    if (!isDone) return;
  } catch (error) {
    // The next server goes on with it.
    if (!ctx.isOpen()) return;
    if (!(error instanceof Failure)) throw error;
    if (!roomById(db, seat.room_id) || isFailure(error, 'agent_busy')) return;
    note(ctx, seat, `The pull request couldn’t be opened. ${error.message}`);
  } finally {
    offering(ctx).delete(seat.id);
  }
  const hasGoneOn = latestRun() !== pushedRun && atWorkIn(ctx, seat).length === 0;
  if (hasGoneOn) await openOwedPullRequest(ctx, seat);
  else updateSeat(db, seat.id, { owes_pr: 0 });
}

/** Opens the pull requests that a restart has held up. */
export function openOwedPullRequests(ctx: ServerContext): void {
  const seats = ctx.db.prepare<[], SeatRow>('SELECT * FROM seats WHERE owes_pr = 1').all();
  for (const seat of seats) {
    if (atWorkIn(ctx, seat).length > 0) continue;
    openOwedPullRequest(ctx, seat, true).catch((error) => console.error('[server] pull request', error));
  }
}
