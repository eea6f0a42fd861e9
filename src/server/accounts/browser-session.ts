import type { FastifyReply, FastifyRequest } from 'fastify';
import type { ServerContext } from '../core/app';
import { codesIn } from '../core/codes';
import type { Database } from '../core/database';
import { type PersonRow, personById } from './people';
import { rememberAddress } from './tries';

/** A browser's own sign-in to these pages. The app has tokens of its own. */
const COOKIE = 'nuvra_session';
const LIFETIME_S = 30 * 24 * 60 * 60;
const sessions = codesIn<{ person_id: string }>('browser_sessions');

const sessionCode = (request: FastifyRequest) =>
  request.headers.cookie
    ?.split(/; */)
    .find((part) => part.startsWith(`${COOKIE}=`))
    ?.slice(COOKIE.length + 1);

export function browserPerson(db: Database, request: FastifyRequest): PersonRow | null {
  const session = sessions.find(db, sessionCode(request) ?? '');
  return (session && personById(db, session.person_id)) ?? null;
}

function setCookie(ctx: ServerContext, reply: FastifyReply, value: string, maxAge: number): void {
  const secure = ctx.webUrl().startsWith('https:') ? '; Secure' : '';
  reply.header('Set-Cookie', `${COOKIE}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${maxAge}${secure}`);
}

export function startBrowserSession(ctx: ServerContext, reply: FastifyReply, personId: string): void {
  const code = sessions.issue(ctx.db, { person_id: personId }, LIFETIME_S * 1000);
  rememberAddress(ctx.db, personId, reply.request);
  setCookie(ctx, reply, code, LIFETIME_S);
}

export function endBrowserSession(ctx: ServerContext, request: FastifyRequest, reply: FastifyReply): void {
  const code = sessionCode(request);
  if (code) sessions.remove(ctx.db, code);
  setCookie(ctx, reply, '', 0);
}
