import type { ChatMessage } from '../../common/chat';
import type { ActiveRun } from '../../common/worker';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import type { MessageRow } from './messages';
import type { RunRow } from './run';
import type { Transcript } from './transcribe';

/** A run that is going. */
export interface LiveRun {
  row: RunRow;
  transcript: Transcript;
  /** The message that is being written, as far as it has come. */
  streamed: ChatMessage | null;
  batch: NodeJS.Timeout | undefined;
  /** The number of the last event that was received. */
  seq: number;
  /** They tell the machine that the events of the batch are stored. */
  pendingAcks: (() => void)[];
  /** Since when its machine is back without it. */
  missingSince: number | null;
  /** If it is missing, its worker has been there all along. */
  isSameStart?: boolean;
  /** Its status line says that its machine is away. */
  isOutOfSight?: boolean;
  isLaunching: boolean;
  /** Its status line says why its tool is waiting. */
  isWaiting: boolean;
}

/** A run as it stands in the store. */
export function resumeRun(db: Database, row: RunRow): LiveRun {
  const progress = db
    .prepare<[string], { told: number; heard: number; seq: number }>('SELECT * FROM run_progress WHERE run_id = ?')
    .get(row.id);
  const transcript: Transcript = {
    backend: row.backend,
    closedUpTo: progress?.told ?? 0,
    open: null,
    calls: new Map(),
  };
  let streamed: ChatMessage | null = null;
  const rows = db.prepare<[string], MessageRow>('SELECT * FROM messages WHERE run_id = ? ORDER BY ts').all(row.id);
  for (const { call_id, streaming, body } of rows) {
    const message: ChatMessage = JSON.parse(body);
    if (call_id) {
      transcript.calls.set(call_id, {
        messageId: message.id,
        name: message.toolName ?? 'tool',
        // The result of an ended one can be as long as a file, and nobody asks for it again.
        detail: streaming === 1 ? message.content : '',
        isOpen: streaming === 1,
        hasAsked: false,
      });
    } else if (message.questions) {
      for (const call of transcript.calls.values()) call.hasAsked = true;
    } else if (streaming) {
      streamed = message;
      transcript.open = {
        messageId: message.id,
        thinking: message.thinking ?? '',
        thoughtEnded: false,
        text: message.content,
        upTo: progress?.heard ?? transcript.closedUpTo,
      };
    }
  }
  return {
    row,
    transcript,
    streamed,
    batch: undefined,
    seq: progress?.seq ?? 0,
    pendingAcks: [],
    missingSince: null,
    isLaunching: false,
    isWaiting: false,
  };
}

/** All runs that are going, by id. Those of before a restart go on. */
export const liveRuns = perServer(({ db }) => {
  const rows = db.prepare<[], RunRow>('SELECT * FROM runs WHERE ended_at IS NULL').all();
  return new Map(rows.map((row) => [row.id, resumeRun(db, row)]));
});

export const liveRunsOn = (ctx: ServerContext, machineId: string) =>
  [...liveRuns(ctx).values()].filter(({ row }) => row.machine_id === machineId);

/** The run that a worker speaks of, if it is still going there. */
export const liveRunOn = (ctx: ServerContext, machineId: string, { roomId, agentId, runId }: ActiveRun) =>
  liveRunsOn(ctx, machineId).find(
    ({ row }) => row.room_id === roomId && row.agent_id === agentId && (!runId || runId === row.id),
  );
