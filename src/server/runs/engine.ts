import type { ChatMessage } from '../../common/chat';
import { cut, oneLine } from '../../common/shorten';
import type { ActiveRun, AgentEvent } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { newId } from '../core/secrets';
import { afterCommit, onRollback, transaction } from '../core/transaction';
import { machineLink } from '../machines/link';
import { machineById, runBooks } from '../machines/machine';
import { type LiveRun, resumeRun } from './live-run';
import { addMessage, changeMessage, newMessageId, roomChannel, saveMessage, toChannel } from './messages';
import {
  latestRunOf,
  liveRunOf,
  type NewRun,
  type RunEnd,
  type RunOrigin,
  type RunOriginName,
  type RunRow,
  runById,
} from './run';
import { closeAll, type MessageChange, transcribe } from './transcribe';

/** How long things may take before a run counts as lost. */
export const runPatience = perServer(() => ({
  /** A machine is back and doesn't name the run any more; its last words may still be on their way. */
  untoldMs: 5000,
  /** A machine stays away. */
  awayMs: 3 * 60_000,
}));

/** Streamed text goes out at most this often; long texts, which are sent whole, less so. */
const BATCH_MS = 50;
const batchDelay = (length: number) => Math.max(BATCH_MS, length / 400);
/** How soon the store is tried again when it took nothing, as with a full disk. */
const RETRY_MS = 1000;

/** The features that start runs. */
export const runOrigins = perServer(() => new Map<RunOriginName, RunOrigin>());

export const runEngine = perServer(createEngine);

function createEngine(ctx: ServerContext) {
  const { db } = ctx;
  const link = machineLink(ctx);
  const live = new Map<string, LiveRun>();
  const awaySince = new Map<string, number>();
  const startedAt = Date.now();
  let isClosing = false;

  const originOf = (row: RunRow) => runOrigins(ctx).get(row.origin);
  const liveOn = (machineId: string) => [...live.values()].filter(({ row }) => row.machine_id === machineId);
  const machineName = (id: string) => {
    const machine = machineById(db, id);
    return machine?.name ?? machine?.hostname ?? 'The machine';
  };

  for (const row of db.prepare<[], RunRow>('SELECT * FROM runs WHERE ended_at IS NULL').all()) {
    live.set(row.id, resumeRun(db, row));
  }

  const findLive = (roomId: string, agentId: string) => {
    for (const run of live.values()) if (run.row.room_id === roomId && run.row.agent_id === agentId) return run;
    return undefined;
  };

  /** The run that a worker speaks of, if it is still going there. */
  function runOf(machineId: string, { roomId, agentId, runId }: ActiveRun): LiveRun | undefined {
    const run = findLive(roomId, agentId);
    return run?.row.machine_id === machineId && (!runId || runId === run.row.id) ? run : undefined;
  }

  function apply(run: LiveRun, change: MessageChange): void {
    const { row } = run;
    const { messageId, fields, path } = change;
    if (change.isNew) {
      const added = addMessage(
        ctx,
        {
          id: messageId,
          roomId: row.room_id,
          agentId: row.agent_id,
          role: 'assistant',
          content: '',
          ...fields,
          ...(fields.role === 'assistant' && row.model_id !== 'auto' && { modelId: row.model_id }),
        },
        { runId: row.id, callId: change.callId, path },
      );
      if (added.role === 'assistant' && added.status === 'streaming') run.streamed = added;
    } else if (run.streamed?.id === messageId) {
      const written: ChatMessage = { ...run.streamed, ...fields };
      run.streamed = written.status === 'streaming' ? written : null;
      if (!change.isText) {
        clearTimeout(run.batch);
        run.batch = undefined;
        saveMessage(ctx, written);
        afterCommit(ctx, () => tellText(written));
      }
    } else {
      changeMessage(ctx, messageId, fields, path);
    }
  }

  const tellText = ({ id, roomId, content, status, thinking }: ChatMessage) =>
    toChannel(ctx, roomChannel(roomId)).emit(
      'chat-delta',
      id,
      content,
      status ?? 'done',
      thinking ? { thinking } : null,
    );

  function keepProgress({ row, transcript, seq }: LiveRun): void {
    const heard = transcript.open?.upTo ?? transcript.told;
    db.prepare('INSERT OR REPLACE INTO run_progress (run_id, told, heard, seq) VALUES (?, ?, ?, ?)').run(
      row.id,
      transcript.told,
      heard,
      seq,
    );
  }

  const confirm = (run: LiveRun) => {
    for (const stored of run.owed.splice(0)) stored();
  };

  /** Stores and sends what was written since the last batch. */
  function keepBatch(run: LiveRun): void {
    clearTimeout(run.batch);
    run.batch = undefined;
    const { streamed } = run;
    if (!streamed) return;
    saveMessage(ctx, streamed);
    afterCommit(ctx, () => tellText(streamed));
  }

  function flush(run: LiveRun): void {
    if (!run.batch || !db.open) return;
    try {
      transaction(ctx, () => {
        keepBatch(run);
        keepProgress(run);
      });
    } catch (error) {
      // Nothing is confirmed until it is stored.
      run.batch = setTimeout(flush, RETRY_MS, run);
      throw error;
    }
    confirm(run);
  }

  /** Keeps what `work` writes of a run. If that can't be, the run is again what the store says. */
  function keepRun(run: LiveRun, work: () => void): void {
    transaction(ctx, () => {
      onRollback(ctx, () => {
        clearTimeout(run.batch);
        const { isLaunching, missingSince } = run;
        Object.assign(run, resumeRun(db, run.row), { isLaunching, missingSince });
      });
      work();
    });
  }

  function hearEvent(run: LiveRun, event: AgentEvent): void {
    // Its machine is still sending what it had left to say.
    if (run.missingSince !== null) run.missingSince = Date.now();
    const { row } = run;
    if (event.kind === 'session' || event.kind === 'cli_commands') {
      keepRun(run, () => originOf(row)?.onEvent(row, event));
      return;
    }
    if (event.kind === 'done' || event.kind === 'error') {
      const how: RunEnd =
        event.kind === 'done'
          ? { kind: 'end', outcome: 'done', result: event.result, usage: event.usage }
          : { kind: 'end', outcome: 'failed', error: event.message };
      end(run, how, event);
      return;
    }
    if (event.kind === 'status' || run.isWaiting) {
      run.isWaiting = event.kind === 'status';
      originOf(row)?.onEvent(row, { kind: 'activity', text: event.kind === 'status' ? event.text : '' });
    }
    const changes = transcribe(run.transcript, event, newMessageId);
    if (changes.every(({ isText }) => isText)) {
      for (const change of changes) apply(run, change);
      if (changes.length > 0) run.batch ??= setTimeout(flush, batchDelay(run.streamed!.content.length), run);
      return;
    }
    keepRun(run, () => {
      for (const change of changes) apply(run, change);
      if (run.batch) keepBatch(run);
      keepProgress(run);
      if (event.kind === 'tool_start') {
        const task = event.todos?.find(({ status }) => status === 'in_progress')?.content;
        originOf(row)?.onEvent(row, { kind: 'activity', text: activityLine(event), task });
      }
      if (event.kind === 'tool_done' && !event.isError)
        originOf(row)?.onEvent(row, { kind: 'acted', tool: event.name });
    });
  }

  /** Ends a run for good: its messages get their last state, its feature hears how it went. */
  function end(run: LiveRun, how: RunEnd, lastWord?: AgentEvent): void {
    const { row, transcript } = run;
    const word: AgentEvent | undefined =
      lastWord ?? (how.error === undefined ? undefined : { kind: 'error', message: how.error });
    keepRun(run, () => {
      afterCommit(ctx, () => {
        live.delete(row.id);
        confirm(run);
        ctx.events.emit('run-ended', row.id);
      });
      const changes = word ? transcribe(transcript, word, newMessageId) : closeAll(transcript, 'error');
      for (const change of changes) apply(run, change);
      db.prepare('DELETE FROM run_progress WHERE run_id = ?').run(row.id);
      db.prepare('UPDATE runs SET state = ?, error = ?, usage = ?, token_hash = NULL, ended_at = ? WHERE id = ?').run(
        how.outcome,
        how.error ?? null,
        how.usage ? JSON.stringify(how.usage) : null,
        Date.now(),
        row.id,
      );
      originOf(row)?.onEvent(runById(db, row.id)!, how);
    });
  }

  const fail = (run: LiveRun, error: string) => end(run, { kind: 'end', outcome: 'failed', error });
  const lose = (run: LiveRun, error: string) => end(run, { kind: 'end', outcome: 'failed', error, isLost: true });

  /** Sends the run to its machine. What went along is asked for anew after a restart of the server. */
  async function launch(run: LiveRun): Promise<void> {
    const { row } = run;
    run.isLaunching = true;
    // A server that stops loses its machines; the next one begins anew with the run.
    const isWanted = () => !isClosing && live.has(row.id);
    try {
      const extras = await originOf(row)?.prepare(row);
      if (!isWanted()) return;
      // Noted first: better a run that ends with a word than one that is carried out twice.
      db.prepare("UPDATE runs SET state = 'running' WHERE id = ?").run(row.id);
      row.state = 'running';
      const isSent = link.send(row.machine_id, 'worker:run-prompt', {
        roomId: row.room_id,
        agentId: row.agent_id,
        runId: row.id,
        prompt: row.prompt,
        repoPath: row.folder,
        cwd: row.folder,
        modelId: row.model_id,
        backend: row.backend,
        mode: row.mode,
        sessionId: row.session_id,
        ...extras,
      });
      if (!isSent) lose(run, `${machineName(row.machine_id)} went offline before the agent could start.`);
    } catch (error) {
      if (!(error instanceof Failure)) console.error('[server] run', error);
      if (isWanted()) {
        fail(run, error instanceof Failure ? error.message : 'The agent couldn’t be started. Try again.');
      }
    } finally {
      run.isLaunching = false;
    }
  }

  const begin = (run: LiveRun) => void launch(run).catch((error) => console.error('[server] run', error));

  link.events.on('agent-event', (machineId, payload, stored) => {
    const run = runOf(machineId, payload);
    if (!run) return stored();
    const { event, seq = run.seq + 1 } = payload;
    run.owed.push(stored);
    // After a lost connection some things are said again.
    if (seq > run.seq) {
      run.seq = seq;
      hearEvent(run, event);
    }
    if (!run.batch) confirm(run);
  });

  link.events.on('file-diff', (machineId, { roomId, agentId, runId, callId, patch }, stored) => {
    const row = runId ? runById(db, runId) : latestRunOf(db, roomId, agentId);
    if (row?.machine_id !== machineId || row.room_id !== roomId || row.agent_id !== agentId) return stored();
    const call = db
      .prepare<string[], { id: string; patch: string | null }>(
        "SELECT id, json_extract(body, '$.diffPatch') AS patch FROM messages WHERE run_id = ? AND call_id = ?",
      )
      .get(row.id, callId);
    transaction(ctx, () => {
      // The end of the call mostly brought it already.
      if (call && call.patch !== patch) changeMessage(ctx, call.id, { diffPatch: patch });
      originOf(row)?.onEvent(row, { kind: 'edit' });
    });
    stored();
  });

  link.events.on('ready', (machineId, activeRuns) => {
    awaySince.delete(machineId);
    for (const run of liveOn(machineId)) {
      if (run.row.state === 'starting') continue;
      const isThere = activeRuns.some((each) => runOf(machineId, each) === run);
      run.missingSince = isThere ? null : Date.now();
    }
    for (const active of activeRuns) {
      if (runOf(machineId, active)) continue;
      // One that told its end may still be sending its last diffs; any other was given up here.
      if (latestRunOf(db, active.roomId, active.agentId)?.state !== 'done')
        link.send(machineId, 'worker:abort', active);
    }
  });
  link.events.on('gone', (machineId) => void awaySince.set(machineId, Date.now()));
  link.events.on('quit', (machineId) => {
    // The end of a worker that this server runs is told by whoever started it.
    if (machineById(db, machineId)?.hosted_agent) return;
    for (const run of liveOn(machineId)) {
      lose(run, `Nuvra on ${machineName(machineId)} was quit or paused while the agent worked.`);
    }
  });

  /** Sends a run that its machine was never told of, and ends one that its machine has lost. */
  function lookAfter(run: LiveRun): void {
    const { machine_id, state } = run.row;
    const { untoldMs, awayMs } = runPatience(ctx);
    const now = Date.now();
    if (run.isLaunching) return;
    if (link.online(machine_id)) {
      if (state === 'starting') begin(run);
      else if (run.missingSince !== null && now - run.missingSince > untoldMs) {
        lose(run, `The agent stopped on ${machineName(machine_id)} without saying how it ended.`);
      }
    } else if (!machineById(db, machine_id)) {
      lose(run, 'The agent’s machine was removed while it worked.');
    } else if (now - (awaySince.get(machine_id) ?? startedAt) > awayMs) {
      lose(run, `${machineName(machine_id)} went offline while the agent worked.`);
    }
  }

  const watch = setInterval(() => {
    for (const run of [...live.values()]) {
      try {
        lookAfter(run);
      } catch (error) {
        // The others go on; this one is tried again.
        console.error('[server] run', error);
      }
    }
  }, 500);
  watch.unref();
  ctx.onClose(() => {
    isClosing = true;
    clearInterval(watch);
    for (const run of live.values()) flush(run);
  });

  ctx.events.on('workspace-ending', (orgId) => {
    for (const run of [...live.values()]) {
      if (run.row.org_id !== orgId) continue;
      const { id, room_id: roomId, agent_id: agentId, machine_id } = run.row;
      afterCommit(ctx, () => {
        live.delete(id);
        clearTimeout(run.batch);
        link.send(machine_id, 'worker:abort', { roomId, agentId });
      });
    }
  });

  runBooks(ctx).push({ countOn: (machineId) => liveOn(machineId).length });

  return {
    /** Refuses with a sentence when the machine can't take a run right now. */
    requireMachine(machineId: string | null): void {
      const machine = machineId ? machineById(db, machineId) : undefined;
      if (!machine) throw conflict('This agent’s machine was removed. Add the agent again on another one.');
      // This server starts it when it is needed.
      if (machine.hosted_agent) return;
      const name = machineName(machine.id);
      if (!link.online(machine.id)) throw conflict(`${name} is offline. Start Nuvra there and send it again.`);
      const running = runBooks(ctx).reduce((sum, book) => sum + book.countOn(machine.id), 0);
      if (running >= machine.max_concurrent) {
        throw conflict(
          machine.max_concurrent === 1
            ? `${name} runs one agent at a time, and one is working there.`
            : `${name} runs at most ${machine.max_concurrent} agents at once. Wait until one of them is done.`,
        );
      }
    },

    /** Begins a run. It is stored with whatever else the caller's transaction holds, then sent to its machine. */
    start(wanted: NewRun): RunRow {
      const id = newId('run_');
      return transaction(ctx, () => {
        if (liveRunOf(db, wanted.roomId, wanted.agentId)) throw conflict('This agent is still working.');
        db.prepare(
          `INSERT INTO runs (id, origin, room_id, agent_id, org_id, person_id, machine_id, backend, model_id, mode,
             folder, session_id, prompt, details, state, started_at)
           VALUES (@id, @origin, @roomId, @agentId, @orgId, @personId, @machineId, @backend, @modelId, @mode,
             @folder, @sessionId, @prompt, @details, 'starting', @now)`,
        ).run({ ...wanted, id, details: JSON.stringify(wanted.details) ?? null, now: Date.now() });
        const row = runById(db, id)!;
        afterCommit(ctx, () => {
          const run = resumeRun(db, row);
          live.set(id, run);
          begin(run);
        });
        return row;
      });
    },

    /** Stops the run of a seat, or every run of a room. The worker says nothing more about it. */
    abort(roomId: string, agentId?: string): number {
      const runs = [...live.values()].filter(
        ({ row }) => row.room_id === roomId && (agentId === undefined || row.agent_id === agentId),
      );
      for (const run of runs) {
        const { machine_id, agent_id } = run.row;
        transaction(ctx, () => {
          // Not before it is kept: nobody would hear of the end of a run that is still going here.
          afterCommit(ctx, () => link.send(machine_id, 'worker:abort', { roomId, agentId: agent_id }));
          end(run, { kind: 'end', outcome: 'aborted' });
        });
      }
      return runs.length;
    },

    /** Brings what is being written in a room into the store, for whoever reads it there. */
    flush(roomId: string): void {
      for (const run of live.values()) if (run.row.room_id === roomId) flush(run);
    },

    /** Whether anything runs there. */
    isBusy: (machineId: string) => liveOn(machineId).length > 0,

    /** Ends what runs on a machine that is known to be gone. */
    failOn(machineId: string, error: string): void {
      for (const run of liveOn(machineId)) lose(run, error);
    },
  };
}

/** One line about a call, for where people see what an agent is doing. */
function activityLine({ name, detail }: { name: string; detail: string }): string {
  const line = oneLine(detail);
  return cut(!line || line === name ? name : `${name} ${line}`, 140);
}
