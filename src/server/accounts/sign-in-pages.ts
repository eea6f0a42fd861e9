import type { FastifyReply, FastifyRequest } from 'fastify';
import type { App, ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { sitePath } from '../core/pages/site-path';
import { browserPerson, endBrowserSession, startBrowserSession } from './browser-session';
import { type Fields, fieldsOf, typedEmail } from './form-fields';
import { issueCode } from './one-time-codes';
import { isPassword, PASSWORD_MAX } from './passwords';
import { hasAccounts, type PersonRow, personByEmail } from './people';
import { type Again, sendSignUpForm, statusOf } from './sign-up-form';
import { TOO_MANY, takeTry } from './tries';

/** The address that the app opened, with nothing in it but its state. */
const desktopPath = (state: string) => `/desktop-auth?state=${state}&scheme=nuvra`;

/** The state of a sign-in that the app has begun, or null. Links are made for the app's own scheme only. */
function desktopState(query: URLSearchParams): string | null {
  const state = query.get('state') ?? '';
  return /^[0-9a-f]{32}$/.test(state) && query.get('scheme') === 'nuvra' ? state : null;
}

function sendOpenApp(ctx: ServerContext, reply: FastifyReply, person: PersonRow, state: string) {
  const link = `nuvra://auth?code=${issueCode(ctx.db, person.id, 'open-app')}&state=${state}`;
  return sendPage(reply, {
    title: 'Open Nuvra',
    goTo: link,
    body: html`<h1>You’re signed in</h1>
<p>Nuvra opens by itself. If it doesn’t, open it here.</p>
<a class="button" href="${link}">Open Nuvra</a>`,
  });
}

/** Goes on to where the person was headed: back to the app, or to a page of this site. */
export function arrive(ctx: ServerContext, reply: FastifyReply, person: PersonRow, next: string) {
  const url = new URL(next, ctx.webUrl());
  const state = url.pathname === '/desktop-auth' && desktopState(url.searchParams);
  return state ? sendOpenApp(ctx, reply, person, state) : reply.redirect(next, 303);
}

export const nextOf = (value: unknown) => sitePath(value) ?? '/profile';

/** The same for docs that don't exist, so that nobody learns which do. */
const aboutDoc = (next: string) =>
  next.startsWith('/docs/') &&
  html`<p>If you have no account here, whoever sent you this link has to share the doc before you can read it.</p>`;

function sendSignIn(ctx: ServerContext, reply: FastifyReply, next: string, again?: Again) {
  if (!again && !hasAccounts(ctx.db)) return sendSignUpForm(ctx, reply, next);
  return sendPage(reply, {
    title: 'Sign in',
    status: statusOf(again),
    body: html`<h1>Sign in to Nuvra</h1>
${aboutDoc(next)}
<form method="post" action="/sign-in">
${failureLine(again?.failure)}
<input type="hidden" name="next" value="${next}">
<label>E-mail <input name="email" type="email" autocomplete="username" required ${!again?.email && 'autofocus'} value="${again?.email}"></label>
<label>Password <input name="password" type="password" autocomplete="current-password" required ${again?.email && 'autofocus'}></label>
<button>Sign in</button>
</form>
<p>New here? <a href="/sign-up?next=${encodeURIComponent(next)}">Create an account</a></p>
<p><a href="/new-password">Forgot your password?</a></p>`,
  });
}

/** The person of this browser. Without one the sign-in page is sent, which leads back here. */
export function personOrSignIn(ctx: ServerContext, request: FastifyRequest, reply: FastifyReply): PersonRow | null {
  const person = browserPerson(ctx.db, request);
  if (!person) sendSignIn(ctx, reply, nextOf(request.url));
  return person;
}

export function registerSignInPages(site: App, ctx: ServerContext): void {
  const { db } = ctx;

  site.get('/desktop-auth', (request, reply) => {
    const state = desktopState(new URL(request.url, ctx.webUrl()).searchParams);
    if (!state) throw badInput('This sign-in link isn’t complete. Start again from the Nuvra app.');
    const person = browserPerson(db, request);
    if (!person) return sendSignIn(ctx, reply, desktopPath(state));
    // Opening the address alone signs nobody in: any site can lead a browser here.
    return sendPage(reply, {
      title: 'Open Nuvra',
      body: html`<h1>Welcome back, ${person.name}</h1>
<p>Continue in the app as ${person.email}.</p>
<form method="post" action="${desktopPath(state)}"><button>Open Nuvra</button></form>
<form method="post" action="/sign-out">
<input type="hidden" name="next" value="${desktopPath(state)}">
<button class="quiet">Use another account</button>
</form>`,
    });
  });

  site.post('/desktop-auth', (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    return person ? arrive(ctx, reply, person, nextOf(request.url)) : reply;
  });

  site.get<{ Querystring: Fields }>('/sign-in', (request, reply) => sendSignIn(ctx, reply, nextOf(request.query.next)));

  site.post('/sign-in', async (request, reply) => {
    const fields = fieldsOf(request);
    const { email, password = '', next } = fields;
    const refuse = (failure: string, status?: number) =>
      sendSignIn(ctx, reply, nextOf(next), { failure, status, email });
    const attempt = takeTry(ctx, 'password', request, typedEmail(fields));
    if (!attempt) return refuse(TOO_MANY, 429);
    const person = personByEmail(db, typedEmail(fields));
    const right = await isPassword(password.slice(0, PASSWORD_MAX), person?.password);
    if (!person || !right) return refuse('That e-mail address and password don’t belong together.');
    attempt.succeed();
    startBrowserSession(ctx, reply, person.id);
    return arrive(ctx, reply, person, nextOf(next));
  });

  site.post('/sign-out', (request, reply) => {
    endBrowserSession(ctx, request, reply);
    return reply.redirect(nextOf(fieldsOf(request).next), 303);
  });
}
