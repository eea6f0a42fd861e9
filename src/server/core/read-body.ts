import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout } from 'node:timers/promises';
import type { FastifyRequest } from 'fastify';
import type { z } from 'zod';
import { MAX_JSON_VALUES, valueCounter } from './json-values';
import { longestText } from './limited-parse';

/** Enough for the longest message or doc, in any script. */
const WITHOUT_FILES = 8 << 20;
const LARGE = 1 << 20;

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
  const decoder = new StringDecoder();
  let pieces: string[] | null = [];
  let size = 0;
  let values = 0;
  const countValues = valueCounter();
  for await (const chunk of payload.iterator({ destroyOnReturn: false })) {
    const wasSmall = size <= WITHOUT_FILES;
    size += chunk.length;
    if (size > bodyLimit) return null;
    if (wasSmall && size > WITHOUT_FILES && !takesFiles(request)) pieces = null;
    if (!pieces) continue;
    pieces.push(decoder.write(chunk));
    values += countValues(pieces.at(-1)!);
    if (values > MAX_JSON_VALUES) pieces = null;
  }
  return pieces && [...pieces, decoder.end()].join('');
}

/** Joining a large text, parsing it and working with it each take a while: between two of them others get their turn. */
export async function letOthersOn(body: string): Promise<void> {
  if (body.length > LARGE) await setTimeout();
}
