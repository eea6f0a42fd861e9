import type { FastifyReply, FastifyRequest } from 'fastify';
import { z } from 'zod';
import type { App, ServerContext } from '../core/app';
import { createAttempts } from '../core/attempts';
import { emailAddress } from '../core/email-address';
import { badInput } from '../core/failure';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { sitePath } from '../core/pages/site-path';
import { perServer } from '../core/per-server';
import { browserPerson, endBrowserSession, startBrowserSession } from './browser-session';
import { confirmationMail } from './confirmation-mail';
import { issueCode } from './one-time-codes';
import { hashPassword, isPassword, PASSWORD_MAX, PASSWORD_MIN } from './passwords';
import { createPerson, type PersonRow, personByEmail, personName } from './people';

const QUARTER_HOUR = 15 * 60_000;

const attempts = perServer(() => ({
  /** One account from one address: somebody guesses a password. */
  account: createAttempts(10, QUARTER_HOUR),
  /** One address, whatever the account: somebody goes through a list. */
  address: createAttempts(100, QUARTER_HOUR),
}));

export const TOO_MANY = 'There were too many tries. Wait a quarter of an hour, then try again.';

/** Counts a try at somebody's account. False when there were too many. */
export function mayTry(ctx: ServerContext, request: FastifyRequest, email: string): boolean {
  const { account, address } = attempts(ctx);
  return address.take(request.ip) && account.take(`${request.ip} ${email}`);
}

export const newPassword = z
  .string()
  .min(PASSWORD_MIN, `The password needs at least ${PASSWORD_MIN} characters.`)
  .max(PASSWORD_MAX, `The password can have at most ${PASSWORD_MAX} characters.`);

const signUpForm = z.object({ name: personName, email: emailAddress, password: newPassword });

type Fields = Record<string, string | undefined>;
export const fieldsOf = (request: FastifyRequest): Fields => (request.body ?? {}) as Fields;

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
function arrive(ctx: ServerContext, reply: FastifyReply, person: PersonRow, next: string) {
  const url = new URL(next, ctx.webUrl());
  const state = url.pathname === '/desktop-auth' && desktopState(url.searchParams);
  return state ? sendOpenApp(ctx, reply, person, state) : reply.redirect(next, 303);
}

const nextOf = (value: unknown) => sitePath(value) ?? '/profile';

/** A form that is shown again: why, and what was typed. */
interface Again {
  failure: string;
  status?: number;
  name?: string;
  email?: string;
}

function sendSignIn(ctx: ServerContext, reply: FastifyReply, next: string, again?: Again) {
  return sendPage(reply, {
    title: 'Sign in',
    status: again ? (again.status ?? 400) : 200,
    body: html`<h1>Sign in to Nuvra</h1>
<form method="post" action="/sign-in">
${failureLine(again?.failure)}
<input type="hidden" name="next" value="${next}">
<label>E-mail <input name="email" type="email" autocomplete="username" required ${!again?.email && 'autofocus'} value="${again?.email}"></label>
<label>Password <input name="password" type="password" autocomplete="current-password" required ${again?.email && 'autofocus'}></label>
<button>Sign in</button>
</form>
<p>New here? <a href="/sign-up?next=${encodeURIComponent(next)}">Create an account</a></p>
${ctx.config.mail && html`<p><a href="/new-password">Forgot your password?</a></p>`}`,
  });
}

function sendSignUp(reply: FastifyReply, next: string, again?: Again) {
  return sendPage(reply, {
    title: 'Create an account',
    status: again ? (again.status ?? 400) : 200,
    body: html`<h1>Create your account</h1>
<form method="post" action="/sign-up">
${failureLine(again?.failure)}
<input type="hidden" name="next" value="${next}">
<label>Name <input name="name" autocomplete="name" required maxlength="80" autofocus value="${again?.name}"></label>
<label>E-mail <input name="email" type="email" autocomplete="username" required value="${again?.email}"></label>
<label>Password <input name="password" type="password" autocomplete="new-password" required minlength="${PASSWORD_MIN}"></label>
<button>Create account</button>
</form>
<p>Have an account? <a href="/sign-in?next=${encodeURIComponent(next)}">Sign in</a></p>`,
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
  site.get<{ Querystring: Fields }>('/sign-up', (request, reply) => sendSignUp(reply, nextOf(request.query.next)));

  site.post('/sign-in', async (request, reply) => {
    const { email = '', password = '', next } = fieldsOf(request);
    const name = email.trim().toLowerCase().slice(0, 254);
    const refuse = (failure: string, status?: number) =>
      sendSignIn(ctx, reply, nextOf(next), { failure, status, email });
    if (!mayTry(ctx, request, name)) return refuse(TOO_MANY, 429);
    const person = personByEmail(db, name);
    const right = await isPassword(password.slice(0, PASSWORD_MAX), person?.password);
    if (!person || !right) return refuse('That e-mail address and password don’t belong together.');
    attempts(ctx).account.forget(`${request.ip} ${name}`);
    startBrowserSession(ctx, reply, person.id);
    return arrive(ctx, reply, person, nextOf(next));
  });

  site.post('/sign-up', async (request, reply) => {
    const { next, ...fields } = fieldsOf(request);
    const refuse = (failure: string, status?: number) =>
      sendSignUp(reply, nextOf(next), { ...fields, failure, status });
    const form = signUpForm.safeParse(fields);
    if (!form.success) return refuse(form.error.issues[0]!.message);
    if (!attempts(ctx).address.take(request.ip)) return refuse(TOO_MANY, 429);
    const person = createPerson(db, { ...form.data, password: await hashPassword(form.data.password) });
    if (!person) return refuse('That e-mail address has an account already. Sign in instead.');
    // The way into the app doesn't wait for the mail; the account page sends another.
    void confirmationMail(ctx, person);
    startBrowserSession(ctx, reply, person.id);
    return arrive(ctx, reply, person, nextOf(next));
  });

  site.post('/sign-out', (request, reply) => {
    endBrowserSession(ctx, request, reply);
    return reply.redirect(nextOf(fieldsOf(request).next), 303);
  });
}
