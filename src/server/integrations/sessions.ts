import type { ToolArguments, ToolResult } from '../agent-tools/hub';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { perServer } from '../core/per-server';
import { conversationIdOf } from '../runs/conversation';
import { latestRunOf, type RunRow } from '../runs/run';
import type { ConnectionRow } from './connection';
import { endpointOf } from './credentials';
import { unlessAborted, withDeadline } from './outside/outside-error';
import { openSession, type Session, ToolRefusal } from './outside/session';

/** How long outside servers are waited for, and a session is kept that nobody needs any more. */
export const patience = perServer(() => ({ testMs: 15_000, callMs: 120_000, idleMs: 15 * 60_000 }));

/** Calls in a row that may be given up before their session counts as stuck. */
const MAX_GIVEN_UP = 2;

/** Whose calls share a session: what a server has open in it is for no other agent to see. */
export interface Conversation {
  id: string;
  /** The agent's, where it is one. */
  seat?: Pick<RunRow, 'room_id' | 'agent_id'>;
}

interface Shared {
  conversation: Conversation;
  connectionId: string;
  opening: Promise<Session>;
  session?: Session;
  calls: number;
  givenUp: number;
  usedAt: number;
  idle?: NodeJS.Timeout;
  /** The conversation had one before, and its agent doesn't know yet that this is another. */
  isNews: boolean;
}

/** The sessions in use, by connection and conversation. */
const sessions = perServer(() => new Map<string, Shared>());

const keyOf = (connectionId: string, { id }: Conversation) => `${connectionId} ${id}`;

export const conversationOf = (db: Database, { run, personId }: { run?: RunRow; personId: string }): Conversation =>
  run ? { id: conversationIdOf(db, run), seat: run } : { id: personId };

/** A run that goes on, or a card that waits, may come back to what is open. */
function isAwaited(db: Database, { connectionId, conversation: { id, seat } }: Shared): boolean {
  if (!seat) return false;
  const { room_id, agent_id } = seat;
  const last = latestRunOf(db, room_id, agent_id);
  if (last?.ended_at === null && conversationIdOf(db, last) === id) return true;
  const card = db.prepare(
    `SELECT 1 FROM action_drafts
     WHERE room_id = @room_id AND agent_id = @agent_id AND connection_id = @connectionId AND status = 'draft'
     UNION ALL
     SELECT 1 FROM automation_approvals a JOIN automation_runs r ON r.id = a.run_id JOIN runs t ON t.id = r.turn_id
     WHERE a.is_pending = 1 AND a.connection_id = @connectionId AND t.room_id = @room_id AND t.agent_id = @agent_id`,
  );
  return card.get({ room_id, agent_id, connectionId }) !== undefined;
}

function close({ opening, idle }: Shared): void {
  clearTimeout(idle);
  opening.then((session) => session.close()).catch(() => {});
}

const isCurrent = (ctx: ServerContext, shared: Shared) =>
  sessions(ctx).get(keyOf(shared.connectionId, shared.conversation)) === shared;

/** No further call gets it. Those under way hear their own answer first, since only that says whether they arrived. */
function retire(ctx: ServerContext, shared: Shared): void {
  if (!isCurrent(ctx, shared)) return;
  sessions(ctx).delete(keyOf(shared.connectionId, shared.conversation));
  if (shared.calls === 0) close(shared);
}

/** Ends all sessions of a connection. */
export function retireSessions(ctx: ServerContext, connectionId: string): void {
  for (const shared of sessions(ctx).values()) if (shared.connectionId === connectionId) retire(ctx, shared);
}

export function closeSessions(ctx: ServerContext): void {
  for (const shared of sessions(ctx).values()) close(shared);
  sessions(ctx).clear();
}

/** Looks now and then whether a session is still needed, and ends it some time after it was. */
function retireWhenIdle(ctx: ServerContext, shared: Shared): void {
  const { idleMs } = patience(ctx);
  function look(): void {
    try {
      const { seat } = shared.conversation;
      const endedAt = seat && latestRunOf(ctx.db, seat.room_id, seat.agent_id)?.ended_at;
      shared.usedAt = isAwaited(ctx.db, shared) ? Date.now() : Math.max(shared.usedAt, endedAt ?? 0);
    } catch (error) {
      console.error('[server] sessions', error);
    }
    if (Date.now() - shared.usedAt >= idleMs) retire(ctx, shared);
    else retireWhenIdle(ctx, shared);
  }
  clearTimeout(shared.idle);
  shared.idle = setTimeout(look, Math.max(0, shared.usedAt + idleMs - Date.now())).unref();
}

/** Notes that the conversation has something open there. It outlasts this process, which the session doesn't. */
function noteOpen({ db }: ServerContext, { connectionId, conversation }: Shared): void {
  if (!conversation.seat) return;
  db.prepare(
    'INSERT OR IGNORE INTO connection_sessions (connection_id, conversation) SELECT id, ? FROM connections WHERE id = ?',
  ).run(conversation.id, connectionId);
}

const wasOpen = ({ db }: ServerContext, connectionId: string, { id }: Conversation) =>
  db.prepare('SELECT 1 FROM connection_sessions WHERE connection_id = ? AND conversation = ?').get(connectionId, id) !==
  undefined;

function sharedSession(ctx: ServerContext, row: ConnectionRow, conversation: Conversation): Shared {
  const kept = sessions(ctx).get(keyOf(row.id, conversation));
  if (kept && !kept.session?.isClosed) return kept;
  const endpoint = endpointOf(ctx, row);
  const opening = withDeadline(patience(ctx).testMs, (signal) => openSession(endpoint, ctx.config.version, signal));
  const shared: Shared = {
    conversation,
    connectionId: row.id,
    opening,
    calls: 0,
    givenUp: 0,
    usedAt: Date.now(),
    isNews: wasOpen(ctx, row.id, conversation),
  };
  opening.then(
    (session) => {
      shared.session = session;
    },
    () => retire(ctx, shared),
  );
  sessions(ctx).set(keyOf(row.id, conversation), shared);
  return shared;
}

/** What the next answer of a session that was opened anew begins with, once. */
function takeNews(shared: Shared, { label }: ConnectionRow): string | undefined {
  const isNews = shared.isNews && shared.session?.isStateful;
  shared.isNews = false;
  return isNews
    ? `${label} had to be opened anew for this call. What you had open there before, such as a page, a file or a sign-in, is gone.`
    : undefined;
}

/** Sends a call. It is sent again only when the server has said that it doesn't know the session. */
export function sendCall(
  ctx: ServerContext,
  row: ConnectionRow,
  conversation: Conversation,
  name: string,
  args: ToolArguments,
  { signal: cancel, isUnheard, onSend }: { signal?: AbortSignal; isUnheard?: boolean; onSend?(): void },
): Promise<{ result: ToolResult; news?: string }> {
  async function attempt(signal: AbortSignal, isFirst: boolean): Promise<{ result: ToolResult; news?: string }> {
    const shared = sharedSession(ctx, row, conversation);
    clearTimeout(shared.idle);
    shared.calls++;
    try {
      const session = await unlessAborted(shared.opening, signal);
      if (session.isStateful) noteOpen(ctx, shared);
      onSend?.();
      const result = await session.callTool(name, args, signal);
      shared.givenUp = 0;
      return { result, news: isUnheard ? undefined : takeNews(shared, row) };
    } catch (error) {
      const wasForgotten = shared.session?.wasForgotten(error);
      // The request of a call that was given up stays open for as long as its session does, but so does all the rest.
      const isStuck = signal.aborted && (!shared.session?.isStateful || ++shared.givenUp >= MAX_GIVEN_UP);
      if (wasForgotten || isStuck) retire(ctx, shared);
      const news = error instanceof ToolRefusal && !isUnheard && takeNews(shared, row);
      if (news) throw new ToolRefusal(`${news}\n${error.message}`);
      if (!wasForgotten || !isFirst) throw error;
    } finally {
      shared.usedAt = Date.now();
      if (--shared.calls === 0) {
        if (isCurrent(ctx, shared)) retireWhenIdle(ctx, shared);
        else close(shared);
      }
    }
    return attempt(signal, false);
  }
  return withDeadline(patience(ctx).callMs, (signal) => attempt(signal, true), cancel);
}
