import type { Workshop } from '../core/app';
import { sendMail, sendsMail } from '../mail/mail';
import { issueCode } from './one-time-codes';
import type { PersonRow } from './people';

/**
 * Asks a person to show that the address is theirs, and says whether the mail went out. Without mail nobody's address is
 * ever confirmed.
 */
export async function confirmationMail(shop: Workshop, { id, email, name }: PersonRow): Promise<boolean> {
  if (!sendsMail(shop)) return false;
  try {
    const link = `${shop.webUrl()}/confirm-email/${issueCode(shop.db, id, 'confirm-email')}`;
    await sendMail(shop, email, {
      subject: 'Confirm your e-mail address for Nuvra',
      text: `Hello ${name},\n\nopen this link to confirm your address:\n${link}\n\nIf you have no Nuvra account, ignore this mail.`,
    });
    return true;
  } catch (error) {
    console.error('[mail]', error);
    return false;
  }
}
