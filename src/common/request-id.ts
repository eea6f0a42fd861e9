/**
 * The header that names a request, which is then carried out once however often its sender has to ask. Servers of every
 * version let pages send it.
 */
export const REQUEST_ID = 'x-requested-with';

/** Scripts and libraries send a word of their own in this header, the same with each request. */
export const isRequestId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(value);
