import type { FastifyReply, FastifyRequest } from 'fastify';
import { z } from 'zod';
import { personName } from '../../common/api/accounts';
import type { App, ServerContext } from '../core/app';
import { codesIn } from '../core/codes';
import { emailAddress } from '../core/email-address';
import { badInput, Failure } from '../core/failure';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { transaction } from '../core/transaction';
import { sendMail, sendsMail } from '../mail/mail';
import { isAllowedDomain } from '../workspaces/join';
import { startBrowserSession } from './browser-session';
import { confirmationMail } from './confirmation-mail';
import { confirmEmail } from './email-confirmation';
import { type Fields, fieldsOf, typedEmail } from './form-fields';
import { inviteAt, sendWelcome } from './invite-page';
import { hashPassword, passwordFault } from './passwords';
import { createPerson, hasAccounts, type PersonRow, personByEmail } from './people';
import { arrive, nextOf } from './sign-in-pages';
import { type Again, sendSignUpForm, signInLine, statusOf } from './sign-up-form';
import { TOO_MANY, takeTry } from './tries';

const signUpForm = z.object({ name: personName, email: emailAddress, password: z.string().default('') });

const isOpen = ({ config, db }: ServerContext) => config.openSignUp || !hasAccounts(db);

/** For whoever comes without an invite: the ways in that there are. */
function sendClosed(ctx: ServerContext, reply: FastifyReply, next: string, again?: Again) {
  return sendPage(reply, {
    title: 'You need an invite',
    status: statusOf(again),
    body: html`<h1>You need an invite</h1>
<p>Ask somebody on this server for an invite link, to a workspace or a session, and open it first.</p>
${
  sendsMail(ctx)
    ? html`<form method="post" action="/sign-up/mail">
${failureLine(again?.failure)}
<input type="hidden" name="next" value="${next}">
<label>Or use an address of a domain that your workspace allows
<input name="email" type="email" autocomplete="username" required value="${again?.email}"></label>
<button>Send me a link</button>
</form>`
    : html`${failureLine(again?.failure)}
<p>An address of a workspace’s allowed domains would do too, but this server sends no mail to confirm it.</p>`
}
<p>Is this your own server? Start it with NUVRA_OPEN_SIGN_UP=1 to let anybody create an account.</p>
${signInLine(next)}`,
  });
}

/**
 * Makes the account and signs this browser in; gives the form to show again when that can't be. `admit` runs in the
 * same transaction and throws when the way in has closed while the password was hashed.
 */
async function signUp(
  ctx: ServerContext,
  reply: FastifyReply,
  fields: Fields,
  admit: (person: PersonRow, wasOpen: boolean) => void,
): Promise<PersonRow | Again> {
  const refuse = (failure: string, status?: number) => ({ name: fields.name, email: fields.email, failure, status });
  const form = signUpForm.safeParse({ name: '', email: '', ...fields });
  if (!form.success) return refuse(form.error.issues[0]!.message);
  const fault = await passwordFault(form.data.password);
  if (fault) return refuse(fault);
  if (!takeTry(ctx, 'sign-up', reply.request, form.data.email)) return refuse(TOO_MANY, 429);
  const password = await hashPassword(form.data.password);
  const person = transaction(ctx, () => {
    const wasOpen = isOpen(ctx);
    const created = createPerson(ctx.db, { ...form.data, password });
    if (created) admit(created, wasOpen);
    return created;
  });
  if (!person) return refuse('That e-mail address has an account already. Sign in instead.');
  startBrowserSession(ctx, reply, person.id);
  return person;
}

/** After the first account, signing up takes an invite link or an address of an allowed domain. */
export function registerSignUpPages(site: App, ctx: ServerContext): void {
  site.get<{ Querystring: Fields }>('/sign-up', (request, reply) => {
    const next = nextOf(request.query.next);
    return isOpen(ctx) || inviteAt(ctx, next) ? sendSignUpForm(ctx, reply, next) : sendClosed(ctx, reply, next);
  });

  site.post('/sign-up', async (request, reply) => {
    const fields = fieldsOf(request);
    const next = nextOf(fields.next);
    const invite = inviteAt(ctx, next);
    const closed = { failure: 'No account was created.', status: 403 };
    if (!invite && !isOpen(ctx)) return sendClosed(ctx, reply, next, closed);
    const person = await signUp(ctx, reply, fields, ({ id }, wasOpen) => {
      if (invite) invite.join(id);
      else if (!wasOpen) throw new Failure(403, 'Somebody else has just created the first account. Ask for an invite.');
    });
    if ('failure' in person) return sendSignUpForm(ctx, reply, next, person);
    // The way into the app doesn't wait for the mail; the account page sends another.
    void confirmationMail(ctx, person);
    return invite ? sendWelcome(reply, invite) : arrive(ctx, reply, person, next);
  });

  if (sendsMail(ctx)) registerSignUpByMail(site, ctx);
}

const LINK_MS = 60 * 60_000;
/** For an address that was sent a link to sign up with, and where its person was headed. */
const mailedLinks = codesIn<{ email: string; next: string }>('sign_up_codes');

/** No account exists before the mailed link is used: nobody gets in with an address that isn't theirs, or blocks it. */
function registerSignUpByMail(site: App, ctx: ServerContext): void {
  const { db } = ctx;

  site.post('/sign-up/mail', async (request, reply) => {
    const fields = fieldsOf(request);
    const [email, next] = [typedEmail(fields), nextOf(fields.next)];
    const refuse = (failure: string, status?: number) => sendClosed(ctx, reply, next, { failure, status, email });
    if (!takeTry(ctx, 'mail', request, email)) return refuse(TOO_MANY, 429);
    if (!emailAddress.safeParse(email).success || !isAllowedDomain(db, email)) {
      return refuse('No workspace here allows that address. Ask for an invite link.', 403);
    }
    // Only the mail tells whether the address has an account.
    const text = personByEmail(db, email)
      ? `This address has an account already. Sign in here:\n${ctx.webUrl()}/sign-in`
      : `Create your account here within an hour:\n${ctx.webUrl()}/sign-up/${mailedLinks.issue(db, { email, next }, LINK_MS)}`;
    try {
      await sendMail(ctx, email, {
        subject: 'Your account for Nuvra',
        text: `${text}\n\nIf you didn’t ask for this, ignore this mail.`,
      });
    } catch (error) {
      console.error('[mail]', error);
      return refuse('The mail couldn’t be sent. Try again later.');
    }
    return sendPage(reply, {
      title: 'Check your mail',
      body: html`<h1>Check your mail</h1><p>A link is on its way to ${email}. It works once, within an hour.</p>`,
    });
  });

  type ByCode = { Params: { code: string } };
  function mailedLink({ params }: FastifyRequest<ByCode>) {
    const link = mailedLinks.find(db, params.code);
    if (!link || !isAllowedDomain(db, link.email)) throw badInput('This link has expired. Ask for a new one.');
    return link;
  }

  site.get<ByCode>('/sign-up/:code', (request, reply) => {
    const { email, next } = mailedLink(request);
    return sendSignUpForm(ctx, reply, next, undefined, email);
  });

  site.post<ByCode>('/sign-up/:code', async (request, reply) => {
    const { email, next } = mailedLink(request);
    const person = await signUp(ctx, reply, { ...fieldsOf(request), email }, ({ id }) => {
      mailedLink(request);
      db.prepare('DELETE FROM sign_up_codes WHERE email = ?').run(email);
      confirmEmail(ctx, id);
    });
    return 'failure' in person ? sendSignUpForm(ctx, reply, next, person, email) : arrive(ctx, reply, person, next);
  });
}
