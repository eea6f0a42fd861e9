import { resolve } from 'node:path';
import { PassThrough, type Readable } from 'node:stream';
import type { RunGate } from '../../common/worker';
import type { App, ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import { untilClosed } from '../core/until-closed';
import { isRestricted } from '../runs/automation-terms';
import type { RunRow } from '../runs/run';
import { serverUrlFor } from '../runs/server-url';
import { callingRun, forRunsOnly } from '../runs/token';
import { askRoom, whyHeld } from './approvals';
import { gateRequest } from './gate-request';
import { isServerTool } from './modes';
import { noteQuestion } from './unasked';

/** Where a run's tool asks before it edits a file, runs a command or reads outside its folders. */
const GATE_PATH = '/agent-gate';

/** What a run's tool needs in order to ask there. */
export const gateFor = (ctx: ServerContext, run: RunRow, token: string): RunGate => ({
  url: `${serverUrlFor(ctx, run)}/api${GATE_PATH}`,
  token,
  serverFolder: resolve(ctx.config.dataDir),
  ...(isRestricted(run) && { coversServers: true }),
});

/** Several times what a model can write in one answer, and little enough to judge at once. */
const MAX_CALL_BYTES = 2 * 1024 * 1024;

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
    { ...forRunsOnly(db), bodyLimit: MAX_CALL_BYTES, schema: { body: gateRequest } },
    async (request, reply) => {
      const left = untilClosed(reply);
      // The shell's parser is too heavy for the server's start.
      const [{ judgeCall }, { judgeUnattendedCall }] = await Promise.all([import('./gate'), import('./unattended')]);
      const run = callingRun(db, request);
      if (!['room', 'automation'].includes(run.origin)) return judgeUnattendedCall(request.body);
      if (!isServerTool(request.body.tool)) noteQuestion(ctx, run.id);
      const verdict = await judgeCall(ctx, run, request.body, request.host);
      if ('allow' in verdict) return verdict;
      // Its tool has given up meanwhile, and nobody needs to decide.
      if (left.aborted) return { allow: false };
      return reply.type('application/json').send(answerOnceDecided(ctx, askRoom(ctx, run, verdict.ask, left)));
    },
  );
}
