import { PassThrough, type Readable } from 'node:stream';
import { z } from 'zod';
import { diffFromToolArgs, isEditTool } from '../../main/worker/events/edit-diffs';
import { asRecord } from '../../main/worker/events/json';
import type { App, ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { untilClosed } from '../core/until-closed';
import { machineLink } from '../machines/link';
import { roomById } from '../rooms/room';
import type { RunRow } from '../runs/run';
import { callingRun, forRunsOnly } from '../runs/token';
import { askRoom, isAllowedForSession, whyHeld } from './approvals';
import { isDangerous, type LocalCall, readCall } from './danger';
import { noteQuestion } from './unasked';

/** Where a run's tool asks before it edits a file or runs a command. */
export const GATE_PATH = '/agent-gate';

const MAX_SHOWN = 20_000;

/** Some commands hurt only on a branch that others build on, and the agent may have switched to it itself. */
async function isRisky(ctx: ServerContext, run: RunRow, call: LocalCall): Promise<boolean> {
  if (isDangerous(call, '')) return true;
  if (!isDangerous(call, null)) return false;
  const branch = await machineLink(ctx)
    .request(run.machine_id, 'worker:workspace-git', { repoPath: run.folder })
    .then(
      ({ snapshot }) => snapshot.branch,
      () => null,
    );
  return isDangerous(call, branch);
}

/** How often a waiting call hears that it is still waited for. */
export const gateBeat = perServer(() => ({ everyMs: 25_000 }));

/** The answer for the tool. People take their time, and lines on which nothing moves are cut: white space keeps it. */
function answerOnceDecided(ctx: ServerContext, decision: ReturnType<typeof askRoom>): Readable {
  const answer = new PassThrough();
  answer.write(' ');
  const beat = setInterval(() => answer.write(' '), gateBeat(ctx).everyMs);
  void decision.then((outcome) => {
    clearInterval(beat);
    answer.end(JSON.stringify(outcome === 'approved' ? { allow: true } : { allow: false, reason: whyHeld(outcome) }));
  });
  return answer;
}

/** The one route answers a stream, and only tools call it: so there is no table. */
export function approvalRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;
  api.post(
    GATE_PATH,
    { ...forRunsOnly(db), schema: { body: z.object({ tool: z.string().max(200), input: z.unknown() }) } },
    async (request, reply) => {
      const left = untilClosed(reply);
      const run = callingRun(db, request);
      const { tool, input } = request.body;
      noteQuestion(ctx, run.id);
      const room = roomById(db, run.room_id);
      if (!room || room.approval_mode === 'off' || isAllowedForSession(db, room.id, tool)) return { allow: true };
      const call = readCall(input);
      if (room.approval_mode === 'dangerous' && !(await isRisky(ctx, run, call))) return { allow: true };
      // Its tool has given up meanwhile, and nobody needs to decide.
      if (left.aborted) return { allow: false };
      const args = asRecord(input);
      const shown =
        call.command || (isEditTool(tool) && diffFromToolArgs(tool, args)) || JSON.stringify(input ?? {}, null, 2);
      const decision = askRoom(
        ctx,
        run,
        {
          toolName: tool,
          detail: shown.length > MAX_SHOWN ? `${shown.slice(0, MAX_SHOWN)}\n…` : shown,
          path: call.paths.join(', '),
        },
        left,
      );
      return reply.type('application/json').send(answerOnceDecided(ctx, decision));
    },
  );
}
