import type { FastifyReply } from 'fastify';

/** An answer for polls: JSON of type `T` that is only put together when the caller doesn't have it yet. */
export class TaggedJson<T> {
  declare readonly type?: T;

  constructor(
    /** Changes whenever the content does. */
    private readonly tag: string,
    private readonly body: () => Buffer,
  ) {}

  send(reply: FastifyReply): FastifyReply {
    const etag = `"${this.tag}"`;
    reply.headers({ ETag: etag, 'Cache-Control': 'no-store' });
    // A proxy that compresses marks the tag as weak.
    if (reply.request.headers['if-none-match']?.includes(etag)) return reply.status(304).send();
    return reply.type('application/json; charset=utf-8').send(this.body());
  }
}
