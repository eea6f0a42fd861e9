import type { FastifyReply } from 'fastify';
import type { ServerContext } from '../core/app';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { PASSWORD_MIN } from './passwords';
import { hasAccounts } from './people';

/** A form that is shown again: why, and what was typed. */
export interface Again {
  failure: string;
  status?: number;
  name?: string;
  email?: string;
}

export const statusOf = (again: Again | undefined) => (again ? (again.status ?? 400) : 200);

export const signInLine = (next: string) =>
  html`<p>Have an account? <a href="/sign-in?next=${encodeURIComponent(next)}">Sign in</a></p>`;

/** On the page of a mailed link the address is settled, and the form posts back to that link. */
export function sendSignUpForm(
  ctx: ServerContext,
  reply: FastifyReply,
  next: string,
  again?: Again,
  mailedTo?: string,
) {
  return sendPage(reply, {
    title: 'Create an account',
    status: statusOf(again),
    body: html`<h1>Create an account</h1>
<form method="post" ${!mailedTo && html`action="/sign-up"`}>
${failureLine(again?.failure)}
<input type="hidden" name="next" value="${next}">
<label>Name <input name="name" autocomplete="name" required maxlength="80" autofocus value="${again?.name}"></label>
<label>E-mail <input name="email" type="email" autocomplete="username" required ${mailedTo && 'readonly'} value="${mailedTo ?? again?.email}"></label>
<label>Password <input name="password" type="password" autocomplete="new-password" required minlength="${PASSWORD_MIN}"></label>
<button>Create account</button>
</form>
${hasAccounts(ctx.db) && signInLine(next)}`,
  });
}
