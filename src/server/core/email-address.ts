import { z } from 'zod';

export const emailAddress = z
  .string()
  .trim()
  .toLowerCase()
  .max(254, 'That e-mail address is too long.')
  .pipe(z.email('That doesn’t look like an e-mail address.'));
