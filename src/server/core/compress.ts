import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { FastifyReply, FastifyRequest } from 'fastify';

const pack = promisify(gzip);
const MIN_BYTES = 16 * 1024;

/** Whether only this computer's own memory lies between the two. A proxy is near as well, but not whoever it serves. */
const isNear = ({ socket, headers }: FastifyRequest) =>
  /^(::1|(::ffff:)?127\.)/.test(socket.remoteAddress ?? '') && !headers['x-forwarded-for'] && !headers.forwarded;

/** Long texts go out compressed, on a thread of the system's, so that nobody's line fills with lists. */
export async function compress(request: FastifyRequest, reply: FastifyReply, payload: unknown): Promise<unknown> {
  const isText = typeof payload === 'string' || Buffer.isBuffer(payload);
  if (!isText || payload.length < MIN_BYTES || reply.hasHeader('Content-Encoding') || isNear(request)) return payload;
  if (!/\bgzip\b/.test(`${request.headers['accept-encoding'] ?? ''}`)) return payload;
  if (!/json|text\//.test(`${reply.getHeader('Content-Type') ?? ''}`)) return payload;
  const packed = await pack(payload, { level: 4 });
  reply.headers({ 'Content-Encoding': 'gzip', 'Content-Length': packed.length, Vary: 'Accept-Encoding' });
  return packed;
}
