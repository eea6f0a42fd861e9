import type { Person, ServerContext } from '../core/app';
import { conflict, Failure, notFound } from '../core/failure';
import { perServer } from '../core/per-server';
import { afterCommit, transaction } from '../core/transaction';
import { wakeHosted } from '../hosted/hosted';
import { machineLink } from '../machines/link';
import { requireActive, requireRoomRole } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { seatMachine } from '../rooms/seat-machine';
import { messageIn, roomChannel, saveMessage, toChannel } from '../runs/messages';
import { runById } from '../runs/run';
import { refreshDiff } from './diffs';

const ANSWER_MS = 60_000;
const NOTHING_REVERTED = 'Nothing was put back: the file lies outside the agent’s folder.';

/** The reverts that machines are at, by the message that each belongs to. */
const underWay = perServer((ctx) => {
  const waiting = new Map<string, (error: string | undefined) => void>();
  machineLink(ctx).events.on('files-reverted', (machineId, { messageId, filePaths, error }) =>
    waiting.get(`${machineId}/${messageId}`)?.(error || (filePaths.length === 0 ? NOTHING_REVERTED : undefined)),
  );
  return waiting;
});

const fileHeaderOf = (patch: string) => /^diff --git .*/.exec(patch)?.[0];

/** The run's edits of one file. A diff counts from the last commit, so a revert takes all of them back. */
function editsOfFile({ db }: ServerContext, runId: string, path: string, patch: string): string[] {
  // Calls may name the file by different paths; git always names it alike.
  const header = fileHeaderOf(patch);
  return db
    .prepare<[string], { id: string; path: string; start: string }>(
      `SELECT id, path, substr(body ->> 'diffPatch', 1, 2000) AS start FROM messages
       WHERE run_id = ? AND path IS NOT NULL AND body ->> 'status' = 'done' AND start IS NOT NULL
       AND body ->> 'reverted' IS NULL ORDER BY ts`,
    )
    .all(runId)
    .filter((edit) => edit.path === path || (header !== undefined && fileHeaderOf(edit.start) === header))
    .map(({ id }) => id);
}

/** Puts back what the diff of one tool call shows, and nothing else. */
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
  const access = requireRoomRole(db, person, roomId, 'direct', agentId);
  requireActive(access);
  const { message, path } = found;
  if (message.status !== 'done' || !message.diffPatch || !path) throw conflict('There is nothing to put back.');
  if (message.reverted) throw conflict('That change was put back already.');
  const seat = seatOf(db, roomId, agentId);
  seatMachine(db, seat, access.room);
  if (seat.runtime === 'cloud') await wakeHosted(ctx, seat, access.room.org_id);

  const edits = editsOfFile(ctx, run.id, path, message.diffPatch);
  const waiting = underWay(ctx);
  const key = `${run.machine_id}/${messageId}`;
  if (waiting.has(key)) throw conflict('That change is being put back.');
  const error = await new Promise<string | undefined>((done) => {
    const timer = setTimeout(
      done,
      ANSWER_MS,
      'The machine didn’t answer in time. Look at the files before you try again.',
    );
    waiting.set(key, (answer) => {
      clearTimeout(timer);
      done(answer);
    });
    const isSent = machineLink(ctx).send(run.machine_id, 'worker:revert-files', {
      roomId,
      agentId,
      filePaths: [path],
      messageId,
      repoPath: run.folder,
      expectedPatch: message.diffPatch,
    });
    if (!isSent) waiting.get(key)!('The agent’s machine is offline.');
  }).finally(() => waiting.delete(key));
  if (error) throw new Failure(409, error);

  transaction(ctx, () => {
    for (const id of edits) {
      // The latest state: more may have happened to it meanwhile.
      const edit = messageIn(db, roomId, id);
      if (!edit) continue;
      saveMessage(ctx, { ...edit.message, reverted: true });
      afterCommit(ctx, () => toChannel(ctx, roomChannel(roomId)).emit('changes-reverted', { messageId: id }));
    }
  });
  refreshDiff(ctx, roomId, agentId, 0);
}
