import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import { z } from 'zod';
import { httpServer } from './http-server';

export const SUPERMEMORY_KEY = 'sm_team_0123456789abcdef';

const dreaming = z.enum(['dynamic', 'instant']);
const BODIES = {
  'POST /document': z.strictObject({
    id: z.string(),
    content: z.string(),
    metadata: z.strictObject({ memoryId: z.string() }),
    dreaming,
  }),
  'PATCH /document/id': z.strictObject({ content: z.string(), dreaming }),
  'GET /document/id': z.undefined(),
  'DELETE /document': z.strictObject({ ids: z.array(z.string()).max(100) }),
  'POST /search': z.strictObject({
    query: z.string().min(1),
    searchMode: z.literal('hybrid'),
    limit: z.int(),
    threshold: z.number(),
    rerank: z.enum(['order', 'none']),
    include: z.strictObject({ documents: z.literal(true) }),
  }),
};

type Route = keyof typeof BODIES;

/** Supermemory on loopback. Whatever isn't one of its five calls, in exactly its form, counts as a violation. */
export async function startStubSupermemory() {
  const stub = {
    url: '',
    documents: new Map<string, { tag: string; content: string; status: string }>(),
    requests: [] as { route: Route; tag: string; body: string }[],
    violations: [] as string[],
    /** What a search of each tag finds. */
    results: new Map<string, object[]>(),
    /** What becomes of the next calls of a route: a status, no answer at all, or the work done and the line cut. */
    troubles: {} as Partial<Record<Route, (number | 'hang' | 'cut')[]>>,
    stop: () => void server.close().closeAllConnections(),
  };

  // biome-ignore lint/suspicious/noExplicitAny: each route's schema has checked it
  function answer(route: Route, tag: string, id: string, body: any): object | undefined {
    const { documents } = stub;
    if (route === 'POST /search') return stub.results.has(tag) ? { results: stub.results.get(tag) } : undefined;
    if (route === 'DELETE /document') {
      for (const each of body.ids) documents.delete(each);
      return { errors: [] };
    }
    if (route === 'POST /document') {
      documents.set(body.id, {
        tag,
        content: (documents.get(body.id)?.content ?? '') + body.content,
        status: 'queued',
      });
      return { id: body.id, status: 'queued' };
    }
    const document = documents.get(id);
    if (document?.tag !== tag) return undefined;
    if (route === 'PATCH /document/id') Object.assign(document, { content: body.content, status: 'queued' });
    return { system: { status: document.status } };
  }

  const server = httpServer(async (request, response) => {
    const send = (status: number, body: object) => void response.writeHead(status).end(JSON.stringify(body));
    const [, tag = '', path, id = ''] =
      /^\/ns\/([\w:-]{1,100})(\/document|\/search)(?:\/(\w+))?$/.exec(request.url!) ?? [];
    const route = `${request.method} ${path}${id && '/id'}` as Route;
    const text = await readText(request).catch(() => null);
    if (text === null) return;
    const body = BODIES[route]?.safeParse(text ? JSON.parse(text) : undefined);
    if (!body?.success) {
      stub.violations.push(`${request.method} ${request.url} ${text}`);
      return send(400, { error: 'Invalid request' });
    }
    if (request.headers.authorization !== `Bearer ${SUPERMEMORY_KEY}`) return send(401, { error: 'Unauthorized' });
    stub.requests.push({ route, tag, body: text });
    const trouble = stub.troubles[route]?.shift();
    if (trouble === 'hang') return;
    if (typeof trouble === 'number') return send(trouble, { error: 'Trouble' });
    const found = answer(route, tag, id, body.data);
    if (trouble === 'cut') request.socket.destroy();
    else send(found ? 200 : 404, found ?? { error: 'Not found' });
  });
  // A connection that is closed just as it is used again would be a trouble that no test asked for.
  server.keepAliveTimeout = 600_000;
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  stub.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return stub;
}
