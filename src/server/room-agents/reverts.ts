import type { Person, ServerContext } from '../core/app';
import { conflict, Failure, notFound } from '../core/failure';
import { perServer } from '../core/per-server';
import { afterCommit, transaction } from '../core/transaction';
import { wakeHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { machineName } from '../machines/machine';
import { undoRun } from '../memory/learning/learn';
import { filesChangedBy } from '../memory/learning/run-changes';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { messageIn, roomChannel, saveMessage, toChannel } from '../runs/messages';
import { runById } from '../runs/run';
import { refreshDiff } from './diffs';

const ANSWER_MS = 60_000;

/** The reverts that machines are at, by the message that each belongs to. */
const underWay = perServer((ctx) => {
  const waiting = new Map<string, (error: string | undefined) => void>();
  machineLink(ctx).events.on('files-reverted', (machineId, { messageId, roomId, filePaths, error }, ack) => {
    const isReverted = !error && filePaths.length > 0;
    // Also when nobody waits any more: a machine that was offline answers once it is back.
    if (isReverted) markReverted(ctx, machineId, roomId, messageId);
    ack();
    waiting.get(`${machineId}/${messageId}`)?.(isReverted ? undefined : error || 'Nothing was taken back.');
  });
  return waiting;
});

/** Has the answers of machines heard from the start of the server on. */
export const serveReverts = (ctx: ServerContext) => void underWay(ctx);

function markReverted(ctx: ServerContext, machineId: string, roomId: string, messageId: string): void {
  const found = messageIn(ctx.db, roomId, messageId);
  const run = found?.run_id ? runById(ctx.db, found.run_id) : undefined;
  if (!found || run?.machine_id !== machineId || found.message.reverted) return;
  transaction(ctx, () => {
    saveMessage(ctx, { ...found.message, reverted: true });
    if (filesChangedBy(ctx.db, run).length === 0) undoRun(ctx, run);
    afterCommit(ctx, () => toChannel(ctx, roomChannel(roomId)).emit('changes-reverted', { messageId }));
  });
  refreshDiff(ctx, roomId, run.agent_id, 0);
}

/** What people know a file by. */
const nameIn = (folder: string, path: string) =>
  path.startsWith(folder) ? path.slice(folder.length).replace(/^[/\\]/, '') : path;

/** Takes back what one tool call has changed, and nothing else. */
export async function revertChanges(
  ctx: ServerContext,
  person: Person,
  roomId: string,
  messageId: string,
): Promise<void> {
  const { db } = ctx;
  const found = messageIn(db, roomId, messageId);
  const agentId = found?.agent_id;
  const run = found?.run_id ? runById(db, found.run_id) : undefined;
  if (!found || !agentId || !run) throw notFound('That change doesn’t exist any more.');
  const access = requireActive(requireRoomRole(db, person, roomId, 'direct', agentId));
  const { message, path, call_id: callId } = found;
  if (message.status !== 'done' || !message.diffPatch || !path || !callId)
    throw conflict('There is nothing to take back.');
  const name = nameIn(run.folder, path);
  if (message.reverted) throw conflict(`This edit of ${name} was taken back already.`);
  if (!message.canRevert) {
    // Early diffs don't say whether they can be taken back.
    const isEarly = message.canRevert === undefined;
    const reason = isEarly ? 'its diff may hold other people’s lines too' : 'nobody knows what the file held before it';
    const place = isEarly && machineLink(ctx).isOutdated(run.machine_id) && machineName(ctx, run.machine_id);
    const advice = place ? ` Update Nuvra on ${place}, and later edits can.` : '';
    throw conflict(`This edit of ${name} can’t be taken back by itself: ${reason}.${advice}`);
  }
  const seat = seatOf(db, roomId, agentId);
  seatMachine(db, seat, access.room);
  if (seat.runtime === 'cloud') await wakeHosted(ctx, seat, access.room.org_id);

  const waiting = underWay(ctx);
  const key = `${run.machine_id}/${messageId}`;
  if (waiting.has(key)) throw conflict(`This edit of ${name} is being taken back.`);
  const error = await new Promise<string | undefined>((done) => {
    const timer = setTimeout(
      done,
      ANSWER_MS,
      `The machine didn’t answer in time. Look at ${name} before you try again.`,
    );
    waiting.set(key, (answer) => {
      clearTimeout(timer);
      done(answer);
    });
    const isSent = machineLink(ctx).send(run.machine_id, 'worker:revert-files', {
      roomId,
      agentId,
      messageId,
      runId: run.id,
      callId,
      filePaths: [path],
      repoPath: run.folder,
      expectedPatch: message.diffPatch,
    });
    if (!isSent) waiting.get(key)!(`${name} stays as it is: the agent’s machine is offline.`);
  }).finally(() => waiting.delete(key));
  if (error) throw new Failure(409, error);
}
