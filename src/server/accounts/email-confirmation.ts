import type { App, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { html } from '../core/pages/html';
import { sendPage } from '../core/pages/page';
import { joinAllByDomain } from '../workspaces/join';
import { claimCode, ownerOfCode } from './one-time-codes';
import type { PersonRow } from './people';
import { personOrSignIn } from './sign-in-pages';

/** Marks the address as the person's own, which also opens the workspaces that allow its domain. */
export function confirmEmail(ctx: ServerContext, personId: string): void {
  ctx.db
    .prepare('UPDATE people SET email_confirmed_at = ifnull(email_confirmed_at, ?) WHERE id = ?')
    .run(Date.now(), personId);
  joinAllByDomain(ctx, personId);
}

export function registerEmailConfirmation(site: App, ctx: ServerContext): void {
  // Mail scanners open links, and a link sent to a stranger's address must not confirm it for whoever typed it in:
  // so the person must be signed in here and press the button.
  const check = (person: PersonRow, code: string) => {
    if (ownerOfCode(ctx.db, code, 'confirm-email') !== person.id) {
      throw badInput('This link has expired, or it belongs to another account.');
    }
  };
  site.get<{ Params: { code: string } }>('/confirm-email/:code', (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    check(person, request.params.code);
    return sendPage(reply, {
      title: 'Confirm your address',
      body: html`<h1>Confirm your address</h1>
<p>${person.email}</p>
<form method="post"><button>This address is mine</button></form>`,
    });
  });
  site.post<{ Params: { code: string } }>('/confirm-email/:code', (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    check(person, request.params.code);
    claimCode(ctx.db, request.params.code, 'confirm-email');
    confirmEmail(ctx, person.id);
    return reply.redirect('/profile', 303);
  });
}
