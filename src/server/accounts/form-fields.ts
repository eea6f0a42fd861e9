import type { FastifyRequest } from 'fastify';

export type Fields = Record<string, string | undefined>;

/** The texts of a posted form. As JSON a body can hold anything; what is no text counts as absent. */
export function fieldsOf({ body }: FastifyRequest): Fields {
  if (typeof body !== 'object' || body === null) return {};
  return Object.fromEntries(Object.entries(body).filter(([, value]) => typeof value === 'string'));
}

/** An address as it was typed, in the form in which accounts have it. */
export const typedEmail = ({ email = '' }: Fields) => email.trim().toLowerCase().slice(0, 254);
