/**
 * The header that names a request, which is then carried out once however often its sender has to ask. Servers of every
 * version let pages send it.
 */
export const REQUEST_ID = 'x-requested-with';
