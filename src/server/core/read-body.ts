import type { Readable } from 'node:stream';
import type { FastifyRequest } from 'fastify';
import type { z } from 'zod';
import { longestText } from './limited-parse';

/** Enough for the longest message or doc, in any script. */
const WITHOUT_FILES = 8 << 20;

function takesFiles({ routeOptions: { schema } }: FastifyRequest): boolean {
  // A route without a schema checks its body itself.
  return !schema || (schema.body !== undefined && longestText(schema.body as z.ZodType) > WITHOUT_FILES);
}

/**
 * The text of a request; null when it is larger than its route takes. Joining and parsing many megabytes holds everybody
 * up, so only a route that takes files keeps that much. The others let it run by, so that the sender hears the refusal.
 */
export async function readBody(request: FastifyRequest, payload: Readable): Promise<string | null> {
  const { bodyLimit } = request.routeOptions;
  if (Number(request.headers['content-length']) > bodyLimit) return null;
  let chunks: Buffer[] | null = [];
  let size = 0;
  for await (const chunk of payload.iterator({ destroyOnReturn: false })) {
    const wasSmall = size <= WITHOUT_FILES;
    size += chunk.length;
    if (size > bodyLimit) return null;
    if (wasSmall && size > WITHOUT_FILES && !takesFiles(request)) chunks = null;
    chunks?.push(chunk);
  }
  return chunks && Buffer.concat(chunks).toString();
}
