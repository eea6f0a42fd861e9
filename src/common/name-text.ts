import { z } from 'zod';

/** Signs that nobody sees, or that turn the text around them. */
const HIDDEN = /[\u0000-\u001f\u007f-\u009f\u200b\u2028-\u202e\u2060-\u2069\ufeff]/g;

/** A name as one line that shows what it says: it also stands in mails, notices and what agents are told. */
export const nameText = z.string().overwrite((text) => text.replace(/\s+/g, ' ').replace(HIDDEN, '').trim());
