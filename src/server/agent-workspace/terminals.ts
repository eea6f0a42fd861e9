import { z } from 'zod';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, Failure } from '../core/failure';
import { parseLimited } from '../core/limited-parse';
import { afterCommit } from '../core/transaction';
import { hostedHome, wakeHosted } from '../hosted/hosted';
import { machineById } from '../machines/machine';
import { shells } from '../machines/shells';
import { onRoomConnection } from '../rooms/connections';
import { requireActive, requireRoomRole, roomById, roomIdsIn } from '../rooms/room';
import { shellKeys } from '../rooms/run-keys';
import { seatFolder, seatOf } from '../rooms/seat';
import { githubTokenOn } from '../runs/github-token-on';
import { skipClaudeOnboarding } from './claude-onboarding';
import { preparedRepo } from './prepared-repos';
import { sandboxSeat } from './sandbox';
import { requireMachineTerminal } from './terminal-right';
import { showTerminals } from './terminal-socket';

/** Pages name their terminals themselves. */
const terminalId = z.string().regex(/^[\w-]{1,40}$/);
const machineTerminal = z.object({ machineId: z.string(), terminalId });
const machineOpening = z.object({ agentId: z.string().optional(), cwd: z.string().optional() });
const sandboxTerminal = z.object({ agentId: z.string(), terminalId });

/** Opens shells for the pages of a room: on the machines that people use, and where this server runs an agent. */
export function serveTerminals(ctx: ServerContext): void {
  const { db, events } = ctx;
  // Before any machine connects: it is told to end the shells that nobody knows.
  shells(ctx).restore(({ personId, roomId, machineId }) =>
    isAllowed(() => requireShell(db, { id: personId! }, roomId, machineId)),
  );
  events.on('workspace-ending', (orgId) => {
    for (const roomId of roomIdsIn(db, orgId)) afterCommit(ctx, () => shells(ctx).endIn(roomId));
  });

  onRoomConnection(ctx, (connection) => {
    const { person, roomId } = connection;
    const githubTokenFor = (machineId: string) =>
      githubTokenOn(ctx, machineById(db, machineId)!, roomById(db, roomId)!.org_id).token;
    const checkMachine = ({ machineId }: z.infer<typeof machineTerminal>) =>
      requireShell(db, person, roomId, machineId);
    // Two people never type into one shell.
    const keyOf = ({ machineId, terminalId }: z.infer<typeof machineTerminal>, agentId: string | null) =>
      ['machine', person.id, roomId, agentId, machineId, terminalId].join('/');
    showTerminals(ctx, connection, {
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
          // In a folder of their own people sign in themselves.
          ...(folder && preparedRepo(db, machineId, folder) && { githubToken: githubTokenFor(machineId) }),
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
    showTerminals(ctx, connection, {
      events: 'sandbox-terminal',
      terminal: sandboxTerminal,
      isPersonal: false,
      check: ({ agentId }) => void sandboxSeat(db, person, roomId, agentId),
      keyToEnd: (terminal) => sandboxShell(terminal).key,
      async place(terminal) {
        const { seat, room, ...shell } = sandboxShell(terminal);
        await wakeHosted(ctx, seat, room.org_id);
        if (seat.backend === 'claude-code') await skipClaudeOnboarding(hostedHome(ctx, seat.id));
        return {
          ...shell,
          roomId,
          agentId: seat.id,
          machineId: seat.machine_id!,
          cwd: seatFolder(seat)!,
          githubToken: githubTokenFor(seat.machine_id!),
        };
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
