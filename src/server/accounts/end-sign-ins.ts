import type { ServerContext } from '../core/app';
import { closeSockets } from '../core/server';

/** Ends one sign-in of the app with every connection that was opened with it. */
export function endToken(ctx: ServerContext, tokenId: string): void {
  ctx.db.prepare('DELETE FROM tokens WHERE id = ?').run(tokenId);
  closeSockets(ctx.io, `token:${tokenId}`);
}

/** Ends every sign-in of a person, in apps and browsers: what a new password is for. */
export function endAllSignIns(ctx: ServerContext, personId: string): void {
  ctx.db.prepare('DELETE FROM tokens WHERE person_id = ?').run(personId);
  ctx.db.prepare('DELETE FROM browser_sessions WHERE person_id = ?').run(personId);
  ctx.db.prepare("DELETE FROM one_time_codes WHERE person_id = ? AND purpose <> 'confirm-email'").run(personId);
  closeSockets(ctx.io, `person:${personId}`);
}
