import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { newId } from '../core/secrets';
import { afterCommit, transaction } from '../core/transaction';
import { MachineAway, machineLink } from '../machines/link';
import { type MachineRow, machineById, machineName, ownerOf, runBooks } from '../machines/machine';
import { githubTokenOn } from './github-token-on';
import { type LiveRun, liveRuns, resumeRun } from './live-run';
import { liveRunOf, type NewRun, type RunEnd, type RunRow, runById, runOrigins } from './run';
import { endRun } from './save-run';

/** How long after it went away people still expect a machine back. */
const JUST_THERE_MS = 5 * 60_000;

/**
 * Whether a machine that is away may connect any moment: it was just there, or it is the person's own computer, which may
 * be waking up under their hands.
 */
export function isExpected(ctx: ServerContext, personId: string, machineId: string | null): boolean {
  const machine = machineId ? machineById(ctx.db, machineId) : undefined;
  if (!machine || machine.hosted_agent || machineLink(ctx).online(machine.id)) return false;
  const isOwnComputer = machine.person_id === personId && machine.client === 'desktop';
  return isOwnComputer || Date.now() - machine.last_seen_at < JUST_THERE_MS;
}

/** Refuses with a sentence for the person when the machine can't take a run right now. */
export function requireMachine(ctx: ServerContext, machine: MachineRow, personId: string): void {
  // This server starts it when it is needed.
  if (machine.hosted_agent) return;
  const owner = ownerOf(ctx.db, machine);
  const itsName = machineName(ctx, machine.id);
  const name = owner && owner.id !== personId ? `${owner.name}’s computer (${itsName})` : itsName;
  if (!machineLink(ctx).online(machine.id)) {
    throw conflict(`${name} is offline. Start Nuvra there and send it again.`, 'machine_offline', machine.id);
  }
  const running = runBooks(ctx).reduce((sum, book) => sum + book.countOn(machine.id), 0);
  if (running >= machine.max_concurrent) {
    throw conflict(
      machine.max_concurrent === 1
        ? `${name} runs one agent at a time, and one is working there.`
        : `${name} runs at most ${machine.max_concurrent} agents at once. Wait until one of them is done.`,
    );
  }
}

/** Begins a run. It is stored with whatever else the caller's transaction holds, then sent to its machine. */
export function startRun(ctx: ServerContext, wanted: NewRun): RunRow {
  const { db } = ctx;
  const id = newId('run_');
  return transaction(ctx, () => {
    if (liveRunOf(db, wanted.roomId, wanted.agentId)) {
      throw conflict('This agent is still working.', 'agent_busy', wanted.agentId);
    }
    db.prepare(
      `INSERT INTO runs (id, origin, room_id, agent_id, org_id, person_id, machine_id, backend, model_id, mode,
         folder, session_id, prompt, details, state, started_at, pull_url)
       VALUES (@id, @origin, @roomId, @agentId, @orgId, @personId, @machineId, @backend, @modelId, @mode,
         @folder, @sessionId, @prompt, @details, 'starting', @now, '')`,
    ).run({ ...wanted, id, details: JSON.stringify(wanted.details) ?? null, now: Date.now() });
    const row = runById(db, id)!;
    afterCommit(ctx, () => {
      const run = resumeRun(db, row);
      liveRuns(ctx).set(id, run);
      launchRun(ctx, run);
    });
    return row;
  });
}

/** Sends a stored run to its machine. */
export const launchRun = (ctx: ServerContext, run: LiveRun) =>
  void launch(ctx, run).catch((error) => console.error('[server] run', error));

async function launch(ctx: ServerContext, run: LiveRun): Promise<void> {
  const { row } = run;
  run.isLaunching = true;
  // A server that stops loses its machines; the next one begins anew with what isn't sent yet.
  const isWanted = () => ctx.isOpen() && liveRuns(ctx).has(row.id);
  try {
    // Asked for anew after a restart of the server.
    const extras = await runOrigins(ctx).get(row.origin)?.prepare(row);
    // If its machine went away meanwhile, it begins once that is back.
    if (!isWanted() || !machineLink(ctx).online(row.machine_id)) return;
    // Noted first: better a run that ends with a word than one that is carried out twice.
    ctx.db.prepare("UPDATE runs SET state = 'running' WHERE id = ?").run(row.id);
    row.state = 'running';
    machineLink(ctx).send(row.machine_id, 'worker:run-prompt', {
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
      githubToken: githubTokenOn(ctx, machineById(ctx.db, row.machine_id)!, row.org_id).token,
      ...extras,
    });
  } catch (error) {
    // It went away while it was asked for something. One that this server runs comes back only for a new run.
    const isAway = error instanceof MachineAway && error.code === 'machine_offline';
    if (isAway && !machineById(ctx.db, row.machine_id)?.hosted_agent) return;
    if (!(error instanceof Failure)) console.error('[server] run', error);
    if (isWanted()) {
      const how: Pick<RunEnd, 'error' | 'code'> =
        error instanceof Failure
          ? { error: error.message, code: error.code }
          : { error: 'The agent couldn’t be started. Try again.' };
      endRun(ctx, run, { kind: 'end', outcome: 'failed', ...how });
    }
  } finally {
    run.isLaunching = false;
  }
}
