import type { Transporter } from 'nodemailer';
import type { InviteEmailResult } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import { createAttempts } from '../core/attempts';
import { emailAddress } from '../core/email-address';
import { badInput, conflict, neverLeft } from '../core/failure';
import { perServer } from '../core/per-server';

export interface Mail {
  subject: string;
  text: string;
}

/** Loaded with the first mail: most servers never send one. */
const transporter = perServer(async ({ config }): Promise<Transporter> => {
  const { createTransport } = await import('nodemailer');
  return createTransport(config.mail!.smtpUrl, { from: config.mail!.from });
});

export const sendsMail = (ctx: ServerContext) => ctx.config.mail !== null;

export async function sendMail(ctx: ServerContext, to: string, mail: Mail): Promise<void> {
  await (await transporter(ctx)).sendMail({ to, ...mail });
}

/** Everybody with an account can invite whom they like: it must not pay to send the world mail this way. */
const invited = perServer(() => createAttempts(200, 24 * 60 * 60_000));

/**
 * Sends each address its own invite. Each is judged alone: `invite` makes the mail, or refuses with a sentence, and
 * `undo` takes back what it made when the mail can't be sent.
 */
export async function mailInvites(
  ctx: ServerContext,
  from: { id: string },
  emails: string[],
  invite: (email: string) => { mail: Mail; undo: () => void } | { refusal: string },
): Promise<InviteEmailResult> {
  if (!sendsMail(ctx)) throw conflict('This server can’t send e-mail. Share an invite link instead.');
  if (emails.length > 50) throw badInput('Invite at most 50 people at a time.');
  const result: InviteEmailResult = { sent: [], failed: [] };
  const typed = new Set(emails.map((email) => email.trim()).filter(Boolean));
  await Promise.all(
    [...typed].map(async (email) => {
      const address = emailAddress.safeParse(email);
      if (!address.success) return result.failed.push({ email, error: 'That isn’t an e-mail address' });
      const made = invite(address.data);
      if ('refusal' in made) return result.failed.push({ email, error: made.refusal });
      if (!invited(ctx).take(from.id)) {
        made.undo();
        return result.failed.push({ email, error: 'You’ve invited many people today. Share a link instead' });
      }
      try {
        await sendMail(ctx, address.data, made.mail);
        result.sent.push(email);
      } catch (error) {
        console.error('[mail]', error);
        // Else the mail may have arrived, and its link must lead somewhere.
        const isUnsent = (error as { responseCode?: number }).responseCode !== undefined || neverLeft({ cause: error });
        if (isUnsent) made.undo();
        const why = isUnsent ? 'The mail couldn’t be sent' : 'The mail server didn’t answer, so it may have arrived';
        result.failed.push({ email, error: why });
      }
    }),
  );
  return result;
}
