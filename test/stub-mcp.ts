/** An outside MCP server on loopback that does what a test tells it, with OAuth whose refresh tokens are good once. */
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { httpServer } from './http-server';

// biome-ignore lint/suspicious/noExplicitAny: tests read whatever was sent
type Args = Record<string, any>;

export interface StubTool {
  name: string;
  description?: string;
  inputSchema?: object;
  annotations?: { readOnlyHint?: boolean };
  /** Answers a text, or a whole result. What it throws comes back as the tool's error. */
  call?(args: Args, state: Args): string | object | undefined | Promise<string | object | undefined>;
}

export interface StubMcp {
  origin: string;
  url: string;
  tools: StubTool[];
  /** The calls that arrived, with the Authorization header of each. */
  calls: { name: string; args: Args; authorization?: string }[];
  /** With one, every other Authorization header is refused. */
  accepts?: string;
  refreshes: number;
  /** The state of each session, by its id. Without them the server keeps none. */
  sessions?: Map<string, Args>;
  /** Stands in for the OAuth metadata's own values. */
  metadata: object;
  /** Answers in the server's place where it returns true. */
  intercept?(request: IncomingMessage, response: ServerResponse, body: string): boolean | undefined;
  stop(): void;
}

const PAGE = 50;

export async function startStubMcp(tools: StubTool[] = []): Promise<StubMcp> {
  let issued = 0;
  let opened = 0;

  async function resultOf(method: string, params: Args, state: Args, authorization?: string): Promise<object> {
    if (method === 'initialize') {
      const serverInfo = { name: 'stub', version: '1' };
      return { protocolVersion: params.protocolVersion, capabilities: { tools: {} }, serverInfo };
    }
    if (method === 'tools/list') {
      const from = Number(params.cursor ?? 0);
      const page = stub.tools.slice(from, from + PAGE).map((tool) => ({ inputSchema: { type: 'object' }, ...tool }));
      return { tools: page, ...(from + PAGE < stub.tools.length && { nextCursor: String(from + PAGE) }) };
    }
    if (method !== 'tools/call') return {};
    stub.calls.push({ name: params.name, args: params.arguments, authorization });
    try {
      const answer =
        (await stub.tools.find(({ name }) => name === params.name)?.call?.(params.arguments, state)) ?? 'Done';
      return typeof answer === 'string' ? { content: [{ type: 'text', text: answer }] } : answer;
    } catch (error) {
      return { isError: true, content: [{ type: 'text', text: (error as Error).message }] };
    }
  }

  function tokenFor(form: URLSearchParams): [number, object] {
    if (form.get('grant_type') === 'refresh_token') {
      stub.refreshes++;
      if (form.get('refresh_token') !== `refresh-secret-${issued}`) return [400, { error: 'invalid_grant' }];
    }
    stub.accepts = `Bearer access-secret-${++issued}`;
    return [
      200,
      { token_type: 'Bearer', access_token: `access-secret-${issued}`, refresh_token: `refresh-secret-${issued}` },
    ];
  }

  const server = httpServer(async (request, response) => {
    const body = await text(request);
    if (stub.intercept?.(request, response, body)) return;
    const send = (status: number, json: object = {}) =>
      response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(json));
    const { pathname, searchParams: query } = new URL(request.url!, stub.origin);
    const { authorization } = request.headers;
    switch (pathname) {
      case '/.well-known/oauth-authorization-server':
        return send(200, {
          issuer: stub.origin,
          authorization_endpoint: `${stub.origin}/authorize`,
          token_endpoint: `${stub.origin}/token`,
          registration_endpoint: `${stub.origin}/register`,
          response_types_supported: ['code'],
          ...stub.metadata,
        });
      case '/register':
        return send(201, { ...JSON.parse(body), client_id: 'client' });
      case '/authorize':
        return response
          .writeHead(302, { location: `${query.get('redirect_uri')}?code=c&state=${query.get('state')}` })
          .end();
      case '/token':
        return send(...tokenFor(new URLSearchParams(body)));
      case '/mcp': {
        const session = String(request.headers['mcp-session-id'] ?? '');
        if (request.method === 'DELETE') return send(stub.sessions?.delete(session) ? 200 : 405);
        if (request.method !== 'POST') return send(405);
        if (stub.accepts && authorization !== stub.accepts) return send(401, { error: 'Classified reason' });
        const { id, method, params = {} } = JSON.parse(body);
        if (stub.sessions && method === 'initialize') {
          const name = `session-${++opened}`;
          stub.sessions.set(name, {});
          response.setHeader('Mcp-Session-Id', name);
        } else if (stub.sessions && !stub.sessions.has(session)) return send(404);
        if (id === undefined) return send(202);
        const state = stub.sessions?.get(session) ?? {};
        return send(200, { jsonrpc: '2.0', id, result: await resultOf(method, params, state, authorization) });
      }
      default:
        return send(404);
    }
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const stub: StubMcp = {
    origin,
    url: `${origin}/mcp`,
    tools,
    calls: [],
    refreshes: 0,
    metadata: {},
    stop() {
      server.close();
      server.closeAllConnections();
    },
  };
  return stub;
}
