import type { ToolArguments, ToolResult } from '../agent-tools/hub';
import type { ServerContext } from '../core/app';
import { perServer } from '../core/per-server';
import type { ConnectionRow } from './connection';
import { endpointOf } from './credentials';
import { unlessAborted, withDeadline } from './outside/outside-error';
import { openSession, type Session } from './outside/session';

/** How long outside servers are waited for, and an unused session is kept. */
export const patience = perServer(() => ({ testMs: 15_000, callMs: 120_000, idleMs: 5 * 60_000 }));

interface Shared {
  opening: Promise<Session>;
  session?: Session;
  calls: number;
  idle?: NodeJS.Timeout;
}

/** The one session of each connection that is in use. */
const sessions = perServer(() => new Map<string, Shared>());

function close({ opening, idle }: Shared): void {
  clearTimeout(idle);
  opening.then((session) => session.close()).catch(() => {});
}

/** No further call gets it. Those under way hear their own answer first, since only that says whether they arrived. */
function retire(ctx: ServerContext, id: string, shared: Shared | undefined): void {
  if (!shared || sessions(ctx).get(id) !== shared) return;
  sessions(ctx).delete(id);
  if (shared.calls === 0) close(shared);
}

export const retireSession = (ctx: ServerContext, id: string) => retire(ctx, id, sessions(ctx).get(id));

export function closeSessions(ctx: ServerContext): void {
  for (const shared of sessions(ctx).values()) close(shared);
  sessions(ctx).clear();
}

function sharedSession(ctx: ServerContext, row: ConnectionRow): Shared {
  const kept = sessions(ctx).get(row.id);
  if (kept && !kept.session?.isClosed) return kept;
  const endpoint = endpointOf(ctx, row);
  const opening = withDeadline(patience(ctx).testMs, (signal) => openSession(endpoint, ctx.config.version, signal));
  const shared: Shared = { opening, calls: 0 };
  opening.then(
    (session) => Object.assign(shared, { session }),
    () => retire(ctx, row.id, shared),
  );
  sessions(ctx).set(row.id, shared);
  return shared;
}

/** Sends a call. It is sent again only when the server has said that it doesn't know the session. */
export function sendCall(
  ctx: ServerContext,
  row: ConnectionRow,
  name: string,
  args: ToolArguments,
  cancel?: AbortSignal,
): Promise<ToolResult> {
  async function attempt(signal: AbortSignal, isFirst: boolean): Promise<ToolResult> {
    const shared = sharedSession(ctx, row);
    clearTimeout(shared.idle);
    shared.calls++;
    try {
      const session = await unlessAborted(shared.opening, signal);
      return await session.callTool(name, args, signal);
    } catch (error) {
      const wasForgotten = shared.session?.wasForgotten(error);
      // The request of a call that was given up stays open for as long as its session does.
      if (wasForgotten || signal.aborted) retire(ctx, row.id, shared);
      if (!wasForgotten || !isFirst) throw error;
    } finally {
      if (--shared.calls === 0) {
        if (sessions(ctx).get(row.id) !== shared) close(shared);
        else shared.idle = setTimeout(() => retire(ctx, row.id, shared), patience(ctx).idleMs).unref();
      }
    }
    return attempt(signal, false);
  }
  return withDeadline(patience(ctx).callMs, (signal) => attempt(signal, true), cancel);
}
