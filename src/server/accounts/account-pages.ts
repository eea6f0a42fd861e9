import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FastifyReply } from 'fastify';
import type { App, ServerContext } from '../core/app';
import { isOnlyHere } from '../core/config';
import { badInput } from '../core/failure';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { sendMail, sendsMail } from '../mail/mail';
import { startBrowserSession } from './browser-session';
import { confirmationMail } from './confirmation-mail';
import { confirmEmail } from './email-confirmation';
import { endAllSignIns } from './end-sign-ins';
import { fieldsOf, typedEmail } from './form-fields';
import { claimCode, issueCode, ownerOfCode } from './one-time-codes';
import { hashPassword, isPassword, PASSWORD_MIN, passwordFault } from './passwords';
import { type PersonRow, personByEmail, personById } from './people';
import { personOrSignIn } from './sign-in-pages';
import { TOO_MANY, takeTry } from './tries';

async function setPassword(ctx: ServerContext, personId: string, password: string): Promise<void> {
  ctx.db.prepare('UPDATE people SET password = ? WHERE id = ?').run(await hashPassword(password), personId);
  endAllSignIns(ctx, personId);
}

const passwordField = html`<label>New password
<input name="password" type="password" autocomplete="new-password" required minlength="${PASSWORD_MIN}"></label>`;

/** The account as a browser shows it: the password, and whose address it is. Names and photos are changed in the app. */
export function registerAccountPages(site: App, ctx: ServerContext): void {
  const { db } = ctx;

  function sendProfile(reply: FastifyReply, person: PersonRow, said?: { failure?: string; notice?: string }) {
    return sendPage(reply, {
      title: 'Your account',
      status: said?.failure ? 400 : 200,
      body: html`<h1>${person.name}</h1>
<p>${person.email}</p>
${
  !person.email_confirmed_at &&
  sendsMail(ctx) &&
  html`<form method="post" action="/profile/confirm-email"><button class="quiet">Confirm this address by e-mail</button></form>`
}
<form method="post" action="/profile/password">
${said?.notice && html`<p class="notice" role="status">${said.notice}</p>`}
${failureLine(said?.failure)}
<input hidden type="text" autocomplete="username" value="${person.email}">
<label>Current password <input name="current" type="password" autocomplete="current-password" required></label>
${passwordField}
<button>Change password</button>
<p>Every app is signed out, which ends what agents are doing there.</p>
</form>
<form method="post" action="/sign-out"><button class="quiet">Sign out of this browser</button></form>`,
    });
  }

  function sendChanged(reply: FastifyReply, person: PersonRow) {
    startBrowserSession(ctx, reply, person.id);
    return sendProfile(reply, person, { notice: 'Your password is changed. The app asks you to sign in again.' });
  }

  site.get('/profile', (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    return person ? sendProfile(reply, person) : reply;
  });

  site.post('/profile/confirm-email', async (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    if (!takeTry(ctx, 'mail', request, person.email)) return sendProfile(reply, person, { failure: TOO_MANY });
    if (!(await confirmationMail(ctx, person))) {
      return sendProfile(reply, person, { failure: 'The mail couldn’t be sent. Try again later.' });
    }
    return sendProfile(reply, person, { notice: 'We’ve sent you a link. Open it in this browser.' });
  });

  site.post('/profile/password', async (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    const { current = '', password = '' } = fieldsOf(request);
    const refuse = (failure: string) => sendProfile(reply, person, { failure });
    const fault = await passwordFault(password);
    if (fault) return refuse(fault);
    const attempt = takeTry(ctx, 'password', request, person.email);
    if (!attempt) return refuse(TOO_MANY);
    if (!(await isPassword(current, person.password))) return refuse('That isn’t your current password.');
    attempt.succeed();
    await setPassword(ctx, person.id, password);
    return sendChanged(reply, person);
  });

  /** For a server without mail: whoever can read its data may let people in, and hands the link on. */
  const linkFile = join(ctx.config.dataDir, 'new-password.txt');

  site.get('/new-password', (_request, reply) =>
    sendPage(reply, {
      title: 'Forgot your password?',
      body: html`<h1>Forgot your password?</h1>
<p>${
        sendsMail(ctx)
          ? 'We’ll send you a link to set a new one.'
          : 'This server sends no mail. It writes a link for a new one into its data folder, for whoever runs it.'
      }</p>
<form method="post">
<label>E-mail <input name="email" type="email" autocomplete="username" required autofocus></label>
<button>${sendsMail(ctx) ? 'Send' : 'Write'} the link</button>
</form>`,
    }),
  );

  site.post('/new-password', async (request, reply) => {
    const email = typedEmail(fieldsOf(request));
    if (!takeTry(ctx, 'mail', request, email)) throw badInput(TOO_MANY);
    const person = personByEmail(db, email);
    if (person) {
      const link = `${ctx.webUrl()}/new-password/${issueCode(db, person.id, 'new-password')}`;
      if (sendsMail(ctx)) {
        sendMail(ctx, person.email, {
          subject: 'A new password for Nuvra',
          text: `Hello ${person.name},\n\nset a new password here within an hour:\n${link}\n\nIf you didn’t ask for this, ignore this mail.`,
        }).catch((error) => console.error('[mail]', error));
      } else await writeFile(linkFile, `For ${person.email}, within an hour:\n${link}\n`, { mode: 0o600 });
    }
    if (!sendsMail(ctx)) {
      const place = isOnlyHere(ctx.config)
        ? html`<code>${linkFile}</code>`
        : html`<code>new-password.txt</code> in the server’s data folder. Ask whoever runs it`;
      return sendPage(reply, {
        title: 'Open the link',
        body: html`<h1>Open the link</h1><p>If ${email} has an account, the link is in ${place}.</p>`,
      });
    }
    return sendPage(reply, {
      title: 'Check your mail',
      body: html`<h1>Check your mail</h1><p>If ${email} has an account, a link is on its way.</p>`,
    });
  });

  const expired = () => badInput('This link has expired. Ask for a new one.');

  site.get<{ Params: { code: string } }>('/new-password/:code', (request, reply) => {
    if (!ownerOfCode(db, request.params.code, 'new-password')) throw expired();
    return sendPage(reply, {
      title: 'Set a new password',
      body: html`<h1>Set a new password</h1><form method="post">${passwordField}<button>Save</button></form>`,
    });
  });

  site.post<{ Params: { code: string } }>('/new-password/:code', async (request, reply) => {
    const { password = '' } = fieldsOf(request);
    const fault = await passwordFault(password);
    if (fault) throw badInput(fault);
    const personId = claimCode(db, request.params.code, 'new-password');
    if (!personId) throw expired();
    await setPassword(ctx, personId, password);
    // Whoever was mailed the link reads the mail of that address.
    if (sendsMail(ctx)) confirmEmail(ctx, personId);
    return sendChanged(reply, personById(db, personId)!);
  });
}
