import type { ServerContext } from '../core/app';
import { sendMail, sendsMail } from '../mail/mail';
import { issueCode } from './one-time-codes';
import type { PersonRow } from './people';

/**
 * Asks a person to show that the address is theirs, and says whether the mail went out. Without mail nobody's address is
 * ever confirmed.
 */
export async function confirmationMail(ctx: ServerContext, { id, email, name }: PersonRow): Promise<boolean> {
  if (!sendsMail(ctx)) return false;
  try {
    const link = `${ctx.webUrl()}/confirm-email/${issueCode(ctx.db, id, 'confirm-email')}`;
    await sendMail(ctx, email, {
      subject: 'Confirm your e-mail address for Nuvra',
      text: `Hello ${name},\n\nopen this link to confirm your address:\n${link}\n\nIf you have no Nuvra account, ignore this mail.`,
    });
    return true;
  } catch (error) {
    console.error('[mail]', error);
    return false;
  }
}
