import { type AgentBackendKind, type CliBackend, isCliBackend } from '../../common/agent-tools';
import type { SandboxAuthStatus } from '../../common/api/agent-workspace';
import { avatarColor } from '../../common/avatar-colors';
import type { CliFailure } from '../../main/worker/process';
import { redactText, secretsOfEnv } from '../../main/worker/redact';
import { execTool } from '../../main/worker/tool-process';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { conflict } from '../core/failure';
import { transaction } from '../core/transaction';
import { hostedEnv, hostedHome, wakeHosted } from '../hosted/hosted';
import { githubToken } from '../keys/github';
import { requireActive, requireRoomRole } from '../rooms/room';
import { runKeys, runsOnPlan } from '../rooms/run-keys';
import { seatOf } from '../rooms/seat';
import { addMessage } from '../runs/messages';
import { voicesIn } from '../runs/voices';
import { saidAfter } from './cli-conversations';

export const terminalSyncMigration = `CREATE TABLE terminal_syncs (
  agent_id TEXT PRIMARY KEY REFERENCES seats (id) ON DELETE CASCADE,
  -- When the last word was said that has come into the chat.
  synced_to INTEGER NOT NULL
) STRICT;`;

interface CliCommands {
  login: string;
  resume(sessionId: string): string;
  /** The arguments that make it tell whether it is signed in. */
  status: string[];
  /** What the status says when the tool is signed in, with the way where it names one. */
  signedIn: RegExp;
}

/** How people use the agent tools by hand. */
const COMMANDS: Record<CliBackend, CliCommands> = {
  'claude-code': {
    login: 'claude auth login',
    resume: (id) => `claude --resume ${id}`,
    status: ['auth', 'status'],
    signedIn: /"loggedIn":\s*true(?:,\s*"authMethod":\s*"([^"]+)")?/,
  },
  codex: {
    login: 'codex login --device-auth',
    resume: (id) => `codex resume ${id}`,
    status: ['login', 'status'],
    signedIn: /^(?:Logged in using (.+)|API key configured)/m,
  },
  opencode: {
    login: 'opencode auth login',
    resume: (id) => `opencode --session ${id}`,
    status: ['auth', 'list'],
    signedIn: /\b[1-9]\d* credentials?\b/,
  },
};

/** An agent that this server runs, for somebody who may use its terminal; fails with a sentence otherwise. */
export function sandboxSeat(db: Database, person: Person, roomId: string, agentId: string) {
  const access = requireActive(requireRoomRole(db, person, roomId, 'work'));
  const seat = seatOf(db, roomId, agentId);
  const commands = seat.runtime === 'cloud' && isCliBackend(seat.backend) && COMMANDS[seat.backend];
  if (!commands) throw conflict(`${seat.label} has no terminal on the workspace’s server.`);
  if (seat.status === 'stopped') throw conflict(`${seat.label} was stopped.`);
  return { seat, commands, room: access.room };
}

/** Whether the agent's own tool is signed in, and how people sign it in or go on with its conversation. */
export async function sandboxAuth(
  ctx: ServerContext,
  person: Person,
  roomId: string,
  agentId: string,
): Promise<SandboxAuthStatus> {
  const { seat, room, commands } = sandboxSeat(ctx.db, person, roomId, agentId);
  const { login, resume, status, signedIn } = commands;
  await wakeHosted(ctx, seat, room.org_id);
  const found = signedIn.exec(await askTool(seat.backend, status, hostedHome(ctx, seat.id)));
  const sessionId = seat.session_id && /^[\w-]+$/.test(seat.session_id) ? seat.session_id : null;
  return {
    mode: seat.auth_mode === 'cli' || runsOnPlan(ctx.db, seat) ? 'subscription' : 'api_key',
    loggedIn: found !== null,
    loginCommand: login,
    ...(sessionId && { resumeCommand: resume(sessionId) }),
    ...(found?.[1] && { method: found[1] }),
  };
}

/** How long after the end of a run its last words may still be noted. */
const AFTER_RUN_MS = 1000;

/** Brings what people and the agent said in the terminal into the chat, once, and tells how much that was. */
export async function syncTerminal(
  ctx: ServerContext,
  person: Person,
  roomId: string,
  agentId: string,
): Promise<number> {
  const { db } = ctx;
  const { seat, room } = sandboxSeat(db, person, roomId, agentId);
  // As in a run: the chat is read by viewers and guests too, who have no terminal.
  const secrets = [...secretsOfEnv(runKeys(ctx, seat, room.org_id)), githubToken(ctx, room.org_id) ?? ''];
  const syncedTo = () =>
    db.prepare<[string], { at: number }>('SELECT synced_to AS at FROM terminal_syncs WHERE agent_id = ?').get(seat.id)
      ?.at ?? 0;
  const said = await saidAfter(seat.backend, hostedHome(ctx, seat.id), syncedTo());
  return transaction(ctx, () => {
    // Somebody else may have synced meanwhile.
    const since = syncedTo();
    // The runs of the agent are the same conversation; the chat has them already.
    const runs = db
      .prepare<string[], { start: number; end: number }>(
        `SELECT started_at AS start, ifnull(ended_at, 1e15) AS end FROM runs WHERE room_id = ? AND agent_id = ?`,
      )
      .all(roomId, seat.id);
    const isNew = (at: number) => at > since && !runs.some(({ start, end }) => at >= start && at <= end + AFTER_RUN_MS);
    const added = said.filter(({ at }) => isNew(at));
    const by = [person.id, ...voicesIn(db, seat).map(({ personId }) => personId)];
    for (const { role, text } of added) {
      const sender = { senderName: person.name, senderColor: avatarColor(person.id), senderUserId: person.id };
      const whose = role === 'user' ? sender : { status: 'done' as const };
      addMessage(ctx, { roomId, agentId: seat.id, role, content: redactText(text, secrets), ...whose }, { by });
    }
    const last = added.at(-1);
    if (last)
      db.prepare('INSERT OR REPLACE INTO terminal_syncs (agent_id, synced_to) VALUES (?, ?)').run(seat.id, last.at);
    return added.length;
  });
}

/** All that the agent's tool prints, however it ends: the tools also tell by failing. */
async function askTool(tool: AgentBackendKind, args: string[], home: string): Promise<string> {
  const options = { cwd: home, env: hostedEnv(home), timeout: 20_000 };
  const { stdout, stderr } = await execTool(tool, args, options).catch((error: CliFailure) => error);
  return `${stdout}\n${stderr}`;
}
