import { resolve } from 'node:path';
import type { ChatMessage } from '../../common/chat';
import type { AgentStatus, AgentUsage } from '../../common/rooms';
import type { RunUsage } from '../../common/worker';
import { toolServersFor } from '../agent-tools/mcp';
import { expireApprovals } from '../approvals/approvals';
import { GATE_PATH } from '../approvals/routes';
import { recordRunGate } from '../approvals/run-approvals';
import { actedUnasked, expectQuestions, forgetQuestions } from '../approvals/unasked';
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { afterCommit } from '../core/transaction';
import { wakeHosted } from '../hosted/hosted';
import { recordUsage } from '../keys/usage';
import { broadcastAgents } from '../rooms/info';
import { roomAccess, roomById } from '../rooms/room';
import { notifyFrom } from '../rooms/room-notice';
import { runKeys } from '../rooms/run-keys';
import { type SeatRow, seatOf, setSeatStatus, updateSeat } from '../rooms/seat';
import { runOrigins } from '../runs/engine';
import { addMessage, changeMessage, type MessageRow, roomChannel, toChannel } from '../runs/messages';
import { latestRunOf, type RunEnd, type RunOrigin, type RunRow } from '../runs/run';
import { serverUrlFor } from '../runs/server-url';
import { issueRunToken } from '../runs/token';
import { recordResult } from '../spaces/post';
import { publishArtifacts } from '../uploads/artifacts';
import { hasAsked } from './ask-questions';
import { refreshDiff } from './diffs';
import { composePrompt, detailsOf } from './prompt';

/** What else follows when an agent has ended its work. */
export const workEnded = perServer<((seat: SeatRow, end: RunEnd) => Promise<void>)[]>(() => []);

/** What each agent is doing at the moment, as a line. */
const activities = perServer(() => new Map<string, string>());

export function setStatus(
  ctx: ServerContext,
  roomId: string,
  agentId: string,
  status: AgentStatus,
  detail?: string,
): void {
  setSeatStatus(ctx.db, agentId, status);
  if (status !== 'running') activities(ctx).delete(agentId);
  afterCommit(ctx, () => toChannel(ctx, roomChannel(roomId)).emit('agent-status', agentId, status, detail ?? null));
}

/** The line that goes with an agent's status: what it does, or why it failed. */
export function statusDetail(ctx: ServerContext, { id, room_id, status }: SeatRow): string | null {
  if (status === 'running') return activities(ctx).get(id) ?? null;
  if (status !== 'error') return null;
  return latestRunOf(ctx.db, room_id, id)?.error ?? null;
}

/** The runs of the agents in rooms. */
export function serveRoomRuns(ctx: ServerContext): void {
  const { db } = ctx;

  const origin: RunOrigin = {
    async prepare(run) {
      const room = roomById(db, run.room_id)!;
      const seat = seatOf(db, run.room_id, run.agent_id);
      if (seat.runtime === 'cloud') await wakeHosted(ctx, seat, room.org_id);
      const token = issueRunToken(db, run);
      const [composed, mcpServers] = await Promise.all([
        composePrompt(ctx, run, seat),
        toolServersFor(ctx, run, token),
      ]);
      // Read again: waking a hosted agent takes long enough for somebody to change it.
      const isHeld = roomById(db, room.id)?.approval_mode !== 'off';
      recordRunGate(db, run.id, isHeld);
      if (isHeld) expectQuestions(ctx, run.id);
      return {
        ...composed,
        mcpServers,
        env: runKeys(ctx, seat, room.org_id),
        ...(isHeld && {
          gate: { url: `${serverUrlFor(ctx, run)}/api${GATE_PATH}`, token, serverFolder: resolve(ctx.config.dataDir) },
        }),
      };
    },

    onEvent(run, event) {
      const { room_id: roomId, agent_id: agentId } = run;
      switch (event.kind) {
        case 'session':
          if (updateSeat(db, agentId, { session_id: event.sessionId })) broadcastAgents(ctx, roomId);
          break;
        case 'cli_commands':
          if (updateSeat(db, agentId, { cli_commands: JSON.stringify(event.catalog) })) broadcastAgents(ctx, roomId);
          break;
        case 'activity':
          if (event.task) updateSeat(db, agentId, { focus: event.task });
          activities(ctx).set(agentId, event.text);
          afterCommit(ctx, () =>
            toChannel(ctx, roomChannel(roomId)).emit('agent-status', agentId, 'running', event.text),
          );
          break;
        case 'acted':
          if (actedUnasked(ctx, run.id, event.tool)) {
            const { label } = seatOf(db, roomId, agentId);
            const content = `${label} acts without asking: its tool on that machine has no check that could hold its edits and commands back. Update the tool there, or work with another one.`;
            addMessage(ctx, { roomId, agentId, role: 'system', content }, { runId: run.id });
          }
          break;
        case 'edit':
          refreshDiff(ctx, roomId, agentId);
          break;
        case 'end':
          endOfRun(ctx, run, event);
      }
    },
  };
  runOrigins(ctx).set('room', origin);
}

function endOfRun(ctx: ServerContext, run: RunRow, end: RunEnd): void {
  const { outcome, error, result, usage } = end;
  const { db } = ctx;
  const { room_id: roomId, agent_id: agentId } = run;
  const seat = seatOf(db, roomId, agentId);
  expireApprovals(ctx, run.id);
  forgetQuestions(ctx, run.id);
  const last = lastReply(ctx, run.id);
  const { place } = detailsOf(run);
  const postId = place && (last?.id ?? firstCardId(ctx, run.id));
  if (postId) recordResult(ctx, postId, place);
  const reply = outcome === 'done' ? last : null;
  if (reply && run.mode === 'plan' && !hasAsked(db, run.id)) changeMessage(ctx, reply.id, { planStatus: 'pending' });
  if (outcome === 'aborted' && error === undefined) {
    addMessage(ctx, { roomId, agentId, role: 'system', content: `${seat.label} was stopped.` }, { runId: run.id });
  }
  if (usage) keepUsage(ctx, run, seat, usage);
  setStatus(ctx, roomId, agentId, outcome === 'failed' ? 'error' : 'idle', error);
  broadcastAgents(ctx, roomId);
  afterCommit(ctx, () => {
    refreshDiff(ctx, roomId, agentId, 0);
    for (const follow of workEnded(ctx)) {
      follow(seatOf(db, roomId, agentId), end).catch((reason) => console.error('[server] end of work', reason));
    }
    if (outcome === 'done') {
      publishArtifacts(ctx, run).catch((reason) => {
        // Without its machine the agent publishes nothing.
        if (!(reason instanceof Failure)) console.error('[server] artifacts', reason);
      });
    }
    // Whoever started it may have been put out of the room since.
    const access = run.person_id && roomAccess(db, { id: run.person_id }, roomId);
    if (outcome === 'aborted' || !run.person_id || !access) return;
    notifyFrom(ctx, access.room, [run.person_id], {
      kind: outcome === 'done' ? 'run_finished' : 'run_failed',
      title: outcome === 'done' ? `${seat.label} is done` : `${seat.label} failed`,
      body: error ?? reply?.content ?? result ?? '',
    });
  });
}

function lastReply({ db }: ServerContext, runId: string): ChatMessage | null {
  const rows = db
    .prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? AND call_id IS NULL ORDER BY ts DESC')
    .iterate(runId);
  for (const { body } of rows) {
    const message: ChatMessage = JSON.parse(body);
    if (message.role === 'assistant' && message.content.trim() && !message.approval) return message;
  }
  return null;
}

/** A visual or a card of questions is the post of a run that has no words. */
const firstCardId = ({ db }: ServerContext, runId: string): string | undefined =>
  db
    .prepare<[string], string>(
      `SELECT id FROM messages WHERE run_id = ? AND call_id IS NULL
       AND ifnull(body ->> '$.ui', body ->> '$.questions') IS NOT NULL ORDER BY ts LIMIT 1`,
    )
    .pluck()
    .get(runId);

/** Codex counts over its whole conversation: what the run itself took is the difference. */
function keepUsage(ctx: ServerContext, run: RunRow, seat: SeatRow, counted: RunUsage): void {
  const { db } = ctx;
  const before = run.backend === 'codex' ? earlierUsage(ctx, run) : null;
  const own = (field: 'inputTokens' | 'outputTokens' | 'cacheReadTokens' | 'cacheWriteTokens') =>
    Math.max(0, counted[field] - (before?.[field] ?? 0));
  const usage: AgentUsage = {
    inputTokens: own('inputTokens'),
    outputTokens: own('outputTokens'),
    cacheReadTokens: own('cacheReadTokens'),
    cacheWriteTokens: own('cacheWriteTokens'),
    // Left out, the gauge would fall back on the sums.
    contextTokens: counted.contextTokens ?? 0,
    contextWindowTokens: counted.contextWindowTokens,
  };
  updateSeat(db, seat.id, { usage: JSON.stringify(usage) });
  recordUsage(db, {
    orgId: run.org_id,
    personId: run.person_id,
    modelId: run.model_id,
    backend: run.backend,
    surface: 'room',
    inputTokens: usage.inputTokens + usage.cacheReadTokens + usage.cacheWriteTokens,
    outputTokens: usage.outputTokens,
    costCents: Math.max(0, (counted.costUsd ?? 0) * 100),
  });
}

/** What the tool had counted when this run took its conversation up; null for a new one. */
function earlierUsage({ db }: ServerContext, run: RunRow): RunUsage | null {
  if (!run.session_id) return null;
  const earlier = db
    .prepare<unknown[], { usage: string }>(
      `SELECT usage FROM runs WHERE room_id = ? AND agent_id = ? AND id <> ? AND usage IS NOT NULL
       ORDER BY started_at DESC, rowid DESC LIMIT 1`,
    )
    .get(run.room_id, run.agent_id, run.id);
  return earlier ? JSON.parse(earlier.usage) : null;
}
