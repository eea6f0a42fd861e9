import type { FastifyReply, FastifyRequest } from 'fastify';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { hashCode, newCode } from '../core/secrets';
import type { PersonRow } from './people';
import { rememberAddress } from './tries';

/** A browser's own sign-in to these pages. The app has tokens of its own. */
const COOKIE = 'nuvra_session';
const LIFETIME_S = 30 * 24 * 60 * 60;

const sessionCode = (request: FastifyRequest) =>
  request.headers.cookie
    ?.split(/; */)
    .find((part) => part.startsWith(`${COOKIE}=`))
    ?.slice(COOKIE.length + 1);

export function browserPerson(db: Database, request: FastifyRequest): PersonRow | null {
  const code = sessionCode(request);
  if (!code) return null;
  const person = db
    .prepare<unknown[], PersonRow>(
      'SELECT p.* FROM browser_sessions s JOIN people p ON p.id = s.person_id WHERE s.hash = ? AND s.expires_at > ?',
    )
    .get(hashCode(code), Date.now());
  return person ?? null;
}

function setCookie(ctx: ServerContext, reply: FastifyReply, value: string, maxAge: number): void {
  const secure = ctx.webUrl().startsWith('https:') ? '; Secure' : '';
  reply.header('Set-Cookie', `${COOKIE}=${value}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${maxAge}${secure}`);
}

export function startBrowserSession(ctx: ServerContext, reply: FastifyReply, personId: string): void {
  const code = newCode();
  ctx.db.prepare('DELETE FROM browser_sessions WHERE expires_at < ?').run(Date.now());
  ctx.db
    .prepare('INSERT INTO browser_sessions (hash, person_id, expires_at) VALUES (?, ?, ?)')
    .run(hashCode(code), personId, Date.now() + LIFETIME_S * 1000);
  rememberAddress(ctx.db, personId, reply.request);
  setCookie(ctx, reply, code, LIFETIME_S);
}

export function endBrowserSession(ctx: ServerContext, request: FastifyRequest, reply: FastifyReply): void {
  const code = sessionCode(request);
  if (code) ctx.db.prepare('DELETE FROM browser_sessions WHERE hash = ?').run(hashCode(code));
  setCookie(ctx, reply, '', 0);
}
