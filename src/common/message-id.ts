import { fingerprint } from './fingerprint';

/**
 * The id that a message has from its sender, so that the server makes it once however often it comes. What goes out in one
 * go has ids that begin alike. Each ends in the fingerprint of all that it carries: whatever is changed is a new message.
 */
export const messageIdIn = (batch: string, carried: unknown): string => `${batch}.${fingerprint(carried)}`;

export const isSentId = (id: string): boolean => /^[\da-f-]{36}\.[\da-z-]{1,40}$/.test(id);

export const batchOf = (id: string): string => id.split('.')[0]!;
