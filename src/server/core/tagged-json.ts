import type { FastifyReply } from 'fastify';
import { hashCode } from './secrets';

/** An answer for polls: JSON of type `T` that is only put together when the caller doesn't have it yet. */
export class TaggedJson<T> {
  declare readonly type?: T;

  constructor(
    /** Changes whenever the content does. */
    protected readonly tag: string,
    readonly body: () => Buffer,
  ) {}

  /** A proxy that compresses marks the tag as weak. */
  protected isIn = (asked: string) => asked.includes(`"${this.tag}"`);

  protected mark = (reply: FastifyReply) => reply.headers({ ETag: `"${this.tag}"`, 'Cache-Control': 'no-store' });

  send(reply: FastifyReply): FastifyReply {
    this.mark(reply);
    if (this.isIn(`${reply.request.headers['if-none-match'] ?? ''}`)) return reply.status(304).send();
    return reply.type('application/json; charset=utf-8').send(this.body());
  }
}

/** For short lists, which are put together at each poll. */
export function taggedJson<T>(content: T): TaggedJson<T> {
  const json = JSON.stringify(content);
  return new TaggedJson(hashCode(json), () => Buffer.from(json));
}
