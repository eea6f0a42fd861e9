import type { Socket } from 'socket.io';
import { z } from 'zod';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, Failure, sentenceFor } from '../core/failure';
import { parseLimited } from '../core/limited-parse';
import { afterCommit } from '../core/transaction';
import { hostedHome, wakeHosted } from '../hosted/hosted';
import { type ShellPlace, type ShellViewer, type Size, shells } from '../machines/shells';
import { onRoomConnection, type RoomConnection } from '../rooms/connections';
import { requireActive, requireRoomRole, roomIdsIn } from '../rooms/room';
import { shellKeys } from '../rooms/run-keys';
import { seatFolder, seatOf } from '../rooms/seat';
import { skipClaudeOnboarding } from './claude-onboarding';
import { sandboxSeat } from './sandbox';
import { requireMachineTerminal } from './terminal-right';

/** How long a shell waits for somebody to come back to it. */
const DAY = 24 * 60 * 60_000;

/** How many characters of output may wait for a slow connection. */
const MAX_WAITING = 2_000_000;
/** How long somebody may still look on who has lost the right to, and how long a silent shell may run on for them. */
const RECHECK_MS = 1000;
const RECHECK_SILENT_MS = 5000;

/** Pages name their terminals themselves. */
const terminalId = z.string().regex(/^[\w-]{1,40}$/);
const machineTerminal = z.object({ machineId: z.string(), terminalId });
const machineOpening = z.object({ agentId: z.string().optional(), cwd: z.string().optional() });
const sandboxTerminal = z.object({ agentId: z.string(), terminalId });

/** A terminal that is out of sight may measure nothing. */
const terminalSize = z.object({
  cols: z.number().transform((cols) => Math.min(Math.max(Math.floor(cols), 2), 500)),
  rows: z.number().transform((rows) => Math.min(Math.max(Math.floor(rows), 2), 300)),
});
const closing = z.object({ end: z.boolean().optional(), agentId: z.string().optional() });
const typed = z.object({ data: z.string().max(4_000_000) });

/** The terminals of one kind that a page may open; `Terminal` is how the page tells them apart. */
interface Terminals<Terminal> {
  events: 'machine-terminal' | 'sandbox-terminal';
  terminal: z.ZodType<Terminal>;
  /** Fails with a sentence when the person may not use the terminal, or not any more. */
  check(terminal: Terminal): void;
  place(terminal: Terminal, opening: unknown): ShellPlace | Promise<ShellPlace>;
  /** Whether a shell is one person's, and ends with their right to it. */
  isPersonal: boolean;
  /** The shell that a close with `end` means, whether or not the page shows it; fails like `check`. */
  keyToEnd(terminal: Terminal, agentId?: string): string;
}

/** Opens shells for the pages of a room: on the machines that people use, and where this server runs an agent. */
export function serveTerminals(ctx: ServerContext): void {
  const { db, events } = ctx;
  // Before any machine connects: it is told to end the shells that nobody knows.
  shells(ctx).restore(({ personId, roomId, machineId }) => ({
    keepMs: DAY,
    mayStay: () => isAllowed(() => requireShell(db, { id: personId! }, roomId, machineId)),
  }));
  events.on('workspace-ending', (orgId) => {
    for (const roomId of roomIdsIn(db, orgId)) afterCommit(ctx, () => shells(ctx).endIn(roomId));
  });

  onRoomConnection(ctx, (connection) => {
    const { person, roomId } = connection;
    const checkMachine = ({ machineId }: z.infer<typeof machineTerminal>) =>
      requireShell(db, person, roomId, machineId);
    // Two people never type into one shell.
    const keyOf = ({ machineId, terminalId }: z.infer<typeof machineTerminal>, agentId: string | null) =>
      ['machine', person.id, roomId, agentId, machineId, terminalId].join('/');
    serve(ctx, connection, {
      events: 'machine-terminal',
      terminal: machineTerminal,
      isPersonal: true,
      check: checkMachine,
      keyToEnd(terminal, agentId = undefined) {
        checkMachine(terminal);
        return keyOf(terminal, agentId ?? null);
      },
      place({ machineId, terminalId }, opening) {
        const { data } = parseLimited(machineOpening, opening);
        if (!data) throw badInput('This server can’t read that. Update the app.');
        const { agentId = null, cwd } = data;
        const folder = cwd ?? (agentId && seatFolder(seatOf(db, roomId, agentId)));
        const terminal = { machineId, terminalId };
        return {
          key: keyOf(terminal, agentId),
          roomId,
          agentId,
          personId: person.id,
          machineId,
          ...(folder && { cwd: folder }),
          keepMs: DAY,
          mayStay: () => isAllowed(() => checkMachine(terminal)),
        };
      },
    });

    const sandboxShell = ({ agentId, terminalId }: z.infer<typeof sandboxTerminal>) => {
      const { seat, room } = sandboxSeat(db, person, roomId, agentId);
      // The agent's tool speaks here with the same keys as in its runs, as far as they are this person's to see.
      const { env, isOwn } = shellKeys(ctx, seat, room.org_id, person.id);
      const personId = isOwn ? person.id : undefined;
      return {
        seat,
        room,
        env,
        personId,
        key: ['sandbox', roomId, agentId, terminalId, personId ?? 'shared'].join('/'),
      };
    };
    serve(ctx, connection, {
      events: 'sandbox-terminal',
      terminal: sandboxTerminal,
      isPersonal: false,
      check: ({ agentId }) => void sandboxSeat(db, person, roomId, agentId),
      keyToEnd: (terminal) => sandboxShell(terminal).key,
      async place(terminal) {
        const { seat, room, ...shell } = sandboxShell(terminal);
        await wakeHosted(ctx, seat, room.org_id);
        if (seat.backend === 'claude-code') await skipClaudeOnboarding(hostedHome(ctx, seat.id));
        return { ...shell, roomId, agentId: seat.id, machineId: seat.machine_id!, cwd: seatFolder(seat)!, keepMs: DAY };
      },
    });
  });
}

/** Fails with a sentence when the person may not use a shell on the machine from this room, or not any more. */
function requireShell(db: Database, person: { id: string }, roomId: string, machineId: string): void {
  requireActive(requireRoomRole(db, person, roomId, 'work'));
  requireMachineTerminal(db, person, roomId, machineId);
}

function isAllowed(check: () => void): boolean {
  try {
    check();
    return true;
  } catch (error) {
    // Trouble of the server's own takes nobody's right away.
    return !(error instanceof Failure);
  }
}

interface Shown {
  viewer: ShellViewer;
  size: Size;
  /** Characters that the connection hasn't taken yet. */
  waiting: number;
  /** Missing while the shell is still being looked for. */
  key?: string;
  /** What was typed until then. */
  early: string;
  watch: NodeJS.Timeout;
}

function serve<Terminal>(ctx: ServerContext, connection: RoomConnection, terminals: Terminals<Terminal>): void {
  const socket = connection.socket as unknown as Socket;
  const { events, terminal, check, place, isPersonal, keyToEnd } = terminals;
  const shown = new Map<string, Shown>();

  const on = <T>(event: string, schema: z.ZodType<T>, handle: (id: string, payload: T, which: Terminal) => void) =>
    socket.on(`${events}-${event}`, (payload: unknown) => {
      const which = parseLimited(terminal, payload);
      const read = parseLimited(schema, payload);
      if (which.success && read.success) handle(JSON.stringify(which.data), read.data, which.data);
    });

  function leave(id: string, endNow = false): void {
    const left = shown.get(id);
    shown.delete(id);
    clearInterval(left?.watch);
    if (left?.key) shells(ctx).leave(left.key, left.viewer, { endNow });
  }

  function refuse(id: string, error: unknown): void {
    const { viewer } = shown.get(id)!;
    leave(id, isPersonal);
    if (!(error instanceof Failure)) console.error(`[server] ${events}`, error);
    viewer.status('error', sentenceFor(error));
  }

  on('open', z.looseObject(terminalSize.shape), async (id, opening, which) => {
    leave(id);
    let checkedAt = performance.now();
    const stillMay = () => {
      if (performance.now() - checkedAt <= RECHECK_MS) return true;
      checkedAt = performance.now();
      try {
        check(which);
        return true;
      } catch (error) {
        refuse(id, error);
        return false;
      }
    };
    const mine: Shown = {
      watch: setInterval(stillMay, RECHECK_SILENT_MS).unref(),
      // What else the page said is read by `place` alone, and goes no further.
      size: { cols: opening.cols, rows: opening.rows },
      waiting: 0,
      early: '',
      viewer: {
        status(state, message) {
          if (state === 'closed' || state === 'error') clearInterval(mine.watch);
          socket.emit(`${events}-status`, { ...which, state, ...(message && { message }) });
        },
        output(data) {
          if (!stillMay() || mine.waiting > MAX_WAITING) return;
          mine.waiting += data.length;
          socket.emit(`${events}-output`, { ...which, data });
        },
      },
    };
    shown.set(id, mine);
    try {
      check(which);
      const found = await place(which, opening);
      if (shown.get(id) !== mine) return;
      mine.key = found.key;
      shells(ctx).open(found, mine.size, mine.viewer);
      shells(ctx).type(found.key, mine.early);
    } catch (error) {
      if (shown.get(id) === mine) refuse(id, error);
    }
  });

  on('input', typed, (id, { data }, which) => {
    const terminal = shown.get(id);
    if (!terminal) return;
    try {
      check(which);
      if (terminal.key) shells(ctx).type(terminal.key, data);
      else terminal.early += data;
    } catch (error) {
      refuse(id, error);
    }
  });

  on('resize', terminalSize, (id, size) => {
    const resized = shown.get(id);
    if (!resized) return;
    resized.size = size;
    if (resized.key) shells(ctx).resize(resized.key, size);
  });

  on('close', closing, (id, { end, agentId }, which) => {
    leave(id);
    if (!end) return;
    try {
      shells(ctx).endUnwatched(keyToEnd(which, agentId));
    } catch (error) {
      // The tab is gone, so there is no place to show a refusal.
      if (!(error instanceof Failure)) console.error(`[server] ${events}`, error);
    }
  });

  // A page that can't keep up with a flood is shown where it has got to, instead of all of it much later.
  socket.conn.on('drain', () => {
    for (const terminal of shown.values()) {
      const hasMissed = terminal.waiting > MAX_WAITING;
      terminal.waiting = 0;
      if (hasMissed && terminal.key) shells(ctx).redraw(terminal.key, terminal.viewer);
    }
  });

  socket.on('disconnect', () => {
    for (const id of [...shown.keys()]) leave(id);
  });
}
