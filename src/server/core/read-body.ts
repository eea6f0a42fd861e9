import type { Readable } from 'node:stream';
import type { FastifyRequest } from 'fastify';
import type { z } from 'zod';
import { valueCounter } from './json-values';
import { longestText } from './limited-parse';

/** Enough for the longest message or doc, in any script. */
const WITHOUT_FILES = 8 << 20;

function takesFiles({ routeOptions: { schema } }: FastifyRequest): boolean {
  // A route without a schema checks its body itself.
  return !schema || (schema.body !== undefined && longestText(schema.body as z.ZodType) > WITHOUT_FILES);
}

/**
 * The JSON text of a request; null when it has too many values or is larger than its route takes. Joining many megabytes
 * holds everybody up, so that is decided while they arrive. The rest runs by, so that the sender hears the refusal.
 */
export async function readBody(request: FastifyRequest, payload: Readable): Promise<string | null> {
  const { bodyLimit } = request.routeOptions;
  if (Number(request.headers['content-length']) > bodyLimit) return null;
  let chunks: Buffer[] | null = [];
  let size = 0;
  const isTooMany = valueCounter();
  for await (const chunk of payload.iterator({ destroyOnReturn: false })) {
    const wasSmall = size <= WITHOUT_FILES;
    size += chunk.length;
    if (size > bodyLimit) return null;
    if (wasSmall && size > WITHOUT_FILES && !takesFiles(request)) chunks = null;
    if (chunks && isTooMany(chunk.toString('latin1'))) chunks = null;
    chunks?.push(chunk);
  }
  return chunks && Buffer.concat(chunks).toString();
}
