import type { FastifyReply } from 'fastify';

/** Ends with the request, also when whoever sent it goes away before there is an answer. */
export function untilClosed({ raw }: FastifyReply): AbortSignal {
  const closed = new AbortController();
  raw.once('close', () => closed.abort());
  return closed.signal;
}
