import { createHash } from 'node:crypto';
import type { IncomingHttpHeaders, IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { httpServer } from '../http-server';

export interface GithubRequest {
  method: string;
  path: string;
  params: Record<string, string>;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  /** The bearer token; "" without one. */
  token: string;
  // biome-ignore lint/suspicious/noExplicitAny: handlers read whatever was sent
  body: any;
}

/** An answer with a status or headers of its own. Handlers return or throw it. */
export class Reply {
  constructor(
    readonly status: number,
    readonly body?: unknown,
    readonly headers: Record<string, string> = {},
  ) {}
}

export const notFound = () => new Reply(404, { message: 'Not Found' });

/** Anything but a `Reply` is answered with 200: a text or bytes as they are, the rest as JSON. */
type Handler = (request: GithubRequest) => unknown;

export interface Router {
  url: string;
  /** Everything that was asked, oldest first. */
  requests: GithubRequest[];
  /**
   * Answers a route such as "GET /repos/:owner/:repo"; a last segment "*name" takes the rest of the path. The newest
   * route that fits wins, until the returned function takes it back.
   */
  route(route: string, handler: Handler): () => void;
  /** How long each answer takes. */
  latency: { ms: number };
  stop(): void;
}

async function readRequest(message: IncomingMessage): Promise<GithubRequest> {
  const { pathname, searchParams } = new URL(message.url!, 'http://github.invalid');
  let text = '';
  for await (const chunk of message.setEncoding('utf8')) text += chunk;
  const isForm = message.headers['content-type']?.includes('urlencoded');
  return {
    method: message.method!,
    path: pathname,
    params: {},
    query: Object.fromEntries(searchParams),
    headers: message.headers,
    token: message.headers.authorization?.replace(/^(Bearer|token) /, '') ?? '',
    body: isForm ? Object.fromEntries(new URLSearchParams(text)) : text ? JSON.parse(text) : undefined,
  };
}

/** `finish` has the last word on every answer. */
export async function startRouter(finish = (_request: GithubRequest, reply: Reply) => reply): Promise<Router> {
  const latency = { ms: 0 };
  const routes = new Set<{ pattern: RegExp; handler: Handler }>();
  const requests: GithubRequest[] = [];

  async function answer(request: GithubRequest): Promise<Reply> {
    for (const { pattern, handler } of [...routes].reverse()) {
      const match = pattern.exec(`${request.method} ${request.path}`);
      if (!match) continue;
      for (const [name, value] of Object.entries(match.groups ?? {})) request.params[name] = decodeURIComponent(value);
      try {
        const result = await handler(request);
        return result instanceof Reply ? result : new Reply(200, result);
      } catch (error) {
        return error instanceof Reply ? error : new Reply(500, { message: String(error) });
      }
    }
    return notFound();
  }

  const server = httpServer(async (message, response) => {
    const request = await readRequest(message);
    requests.push(request);
    const [reply] = await Promise.all([answer(request), latency.ms && delay(latency.ms)]);
    const { status, body, headers } = finish(request, reply);
    const isRaw = typeof body === 'string' || body instanceof Uint8Array;
    const content = isRaw ? body : (JSON.stringify(body) ?? '');
    const etag =
      request.method === 'GET' && status === 200 && `W/"${createHash('sha1').update(content).digest('hex')}"`;
    if (etag && request.headers['if-none-match'] === etag) return void response.writeHead(304, { etag }).end();
    response.writeHead(status, {
      'Content-Type': isRaw ? 'text/plain' : 'application/json',
      ...(etag && { etag }),
      ...headers,
    });
    response.end(content);
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    latency,
    route(route, handler) {
      const source = route.replace(/\/:(\w+)/g, '/(?<$1>[^/]+)').replace(/\/\*(\w+)$/, '/(?<$1>.+)');
      const entry = { pattern: new RegExp(`^${source}$`), handler };
      routes.add(entry);
      return () => void routes.delete(entry);
    },
    stop() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** The part of a list that `page` and `per_page` ask for. */
export function pageOf<T>(list: T[], { query }: GithubRequest): T[] {
  const size = Number(query.per_page ?? 30);
  const start = (Number(query.page ?? 1) - 1) * size;
  return list.slice(start, start + size);
}

/** That part as an answer, with the link to the next. */
export function paged<T>(list: T[], request: GithubRequest, wrap = (page: T[]): unknown => page): Reply {
  const { query, headers, path } = request;
  const page = Number(query.page ?? 1);
  const next = `http://${headers.host}${path}?${new URLSearchParams({ ...query, page: String(page + 1) })}`;
  const hasMore = page * Number(query.per_page ?? 30) < list.length;
  return new Reply(200, wrap(pageOf(list, request)), hasMore ? { Link: `<${next}>; rel="next"` } : {});
}
