import { createServer, type IncomingHttpHeaders, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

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
export type Handler = (request: GithubRequest) => unknown;

export interface Router {
  url: string;
  /** Everything that was asked, oldest first. */
  requests: GithubRequest[];
  /**
   * Answers a route such as "GET /repos/:owner/:repo"; a last segment "*name" takes the rest of the path. The newest
   * route that fits wins, until the returned function takes it back.
   */
  route(route: string, handler: Handler): () => void;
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

export async function startRouter(): Promise<Router> {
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

  const server = createServer(async (message, response) => {
    const request = await readRequest(message);
    requests.push(request);
    const { status, body, headers } = await answer(request);
    const isRaw = typeof body === 'string' || body instanceof Uint8Array;
    response.writeHead(status, { 'Content-Type': isRaw ? 'text/plain' : 'application/json', ...headers });
    response.end(isRaw ? body : JSON.stringify(body));
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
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
