import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { z } from 'zod';
import { Failure } from '../../core/failure';
import type { AddressGuard } from './address-guard';
import { openGuardedFetch } from './guarded-fetch';
import { NO_MCP, OutsideError, statusError, unlessAborted, withDeadline } from './outside-error';

const MAX_TOOLS = 1000;
const MAX_PAGES = 100;
/** Of all tools together, as JSON. They are stored, and read again for every search. */
const MAX_TOOLS_LENGTH = 8_000_000;
/** Messages that can't be read, after which a session is given up. */
const MAX_GARBLED = 20;
/** Ours end first; the SDK wants one too. */
const SDK_TIMEOUT_MS = 3_600_000;
const GOODBYE_MS = 2000;

/** A server, and how to be let in. */
export interface Endpoint {
  url: URL;
  guard: AddressGuard;
  /** Read for every request, since tokens are refreshed under an open session. */
  headers(): Record<string, string>;
  /** Gets another credential after these were refused; false where there is none to get. */
  refresh(refused: Record<string, string>): Promise<boolean>;
}

/** Read with less strictness than the SDK's, so that one odd tool doesn't take the others away. */
const listedTool = z.object({
  name: z.string().regex(/^[!-~]{1,128}$/),
  description: z.string().catch(''),
  inputSchema: z.unknown().default({ type: 'object' }),
  annotations: z.object({ readOnlyHint: z.boolean().optional() }).catch({}),
  execution: z.object({ taskSupport: z.string().optional() }).catch({}),
});
export type ListedTool = z.output<typeof listedTool>;

/** Null for a schema that is nested too deeply to be written again. */
function lengthOf(tool: ListedTool): number | null {
  try {
    return JSON.stringify(tool).length;
  } catch {
    return null;
  }
}

const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() });

/** The server understood the call and refused it. Its words may quote the arguments, so only the caller gets them. */
export class ToolRefusal extends Failure {
  constructor(said: string) {
    super(502, said.slice(0, 2000));
  }
}

export interface Session {
  /** It has ended, from either side. */
  readonly isClosed: boolean;
  /** Whether the server may keep something for it, which goes with it. */
  readonly isStateful: boolean;
  /** Whether this failure says that the server doesn't know the session any more, and so did nothing. */
  wasForgotten(error: unknown): boolean;
  listTools(signal: AbortSignal): Promise<ListedTool[]>;
  callTool(name: string, args: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult>;
  close(): void;
}

const hasStatus = (error: unknown, ...statuses: number[]) =>
  error instanceof OutsideError && statuses.includes(error.httpStatus ?? 0);

/** Streamable HTTP, else the older SSE. */
export async function openSession(endpoint: Endpoint, version: string, signal: AbortSignal): Promise<Session> {
  try {
    return await connect(endpoint, 'streamable', version, signal);
  } catch (error) {
    if (!hasStatus(error, 400, 404, 405)) throw error;
    return connect(endpoint, 'sse', version, signal);
  }
}

async function connect(
  endpoint: Endpoint,
  kind: 'streamable' | 'sse',
  version: string,
  signal: AbortSignal,
): Promise<Session> {
  const [sdk, { StreamableHTTPClientTransport }, { SSEClientTransport, SseError }, types] = await Promise.all([
    import('@modelcontextprotocol/sdk/client/index.js'),
    import('@modelcontextprotocol/sdk/client/streamableHttp.js'),
    import('@modelcontextprotocol/sdk/client/sse.js'),
    import('@modelcontextprotocol/sdk/types.js'),
  ]);
  const client: Client = new sdk.Client({ name: 'nuvra', version });
  /** Why the session ended. The SDK only says that it did. */
  let ending: Failure | undefined;
  const ended = new AbortController();
  const end = (why: Failure) => {
    if (ending) return;
    ending = why;
    ended.abort(why);
    client.close().catch(() => {});
    out.close();
  };
  const out = await openGuardedFetch(endpoint.guard, end);

  let lastUsed: Record<string, string> = {};
  async function send(url: string | URL, init: RequestInit, mayRefresh = true): Promise<Response> {
    // By the time of the goodbye, the connection may have been removed with its credential.
    const credential = init.method === 'DELETE' ? lastUsed : endpoint.headers();
    lastUsed = credential;
    const headers = new Headers(init.headers);
    for (const [name, value] of Object.entries(credential)) headers.set(name, value);
    const response = await out.fetch(url, { ...init, headers });
    if (response.status < 400) return response;
    await response.body?.cancel();
    if (response.status === 401 && mayRefresh && (await endpoint.refresh(credential))) return send(url, init, false);
    throw statusError(response.status);
  }

  async function fetch(url: string | URL, init: RequestInit = {}): Promise<Response> {
    const opensStream = (init.method ?? 'GET') === 'GET' && !new Headers(init.headers).has('last-event-id');
    if (!opensStream) return send(url, init, init.method !== 'DELETE');
    // Nothing here listens to what a server says unasked.
    if (kind === 'streamable') return new Response(null, { status: 405 });
    return send(url, init).catch((error) => {
      if (error instanceof Failure) end(error);
      throw error;
    });
  }

  const streamable = kind === 'streamable' ? new StreamableHTTPClientTransport(endpoint.url, { fetch }) : null;
  const transport = streamable ?? new SSEClientTransport(endpoint.url, { fetch });
  let isOpen = false;
  let garbled = 0;
  client.onerror = (error) => {
    // Left alone, the event source would reconnect into a session that was never initialised.
    if (error instanceof SseError) end(new OutsideError(isOpen ? 'The server broke off its answer.' : NO_MCP));
    else if (!(error instanceof Failure) && ++garbled > MAX_GARBLED) end(new OutsideError(NO_MCP));
  };

  function explain(error: unknown, { aborted, reason }: AbortSignal): Failure {
    if (aborted) return reason;
    if (ending) return ending;
    if (error instanceof Failure) return error;
    const { code } = error as { code?: unknown };
    if (error instanceof types.McpError) return new ToolRefusal(error.message);
    if (typeof code === 'number' && code >= 300 && code < 400) return statusError(code);
    return new OutsideError(isOpen ? 'The server gave no proper answer.' : NO_MCP);
  }

  /** For steps whose failure is stored, where the server's own words have no place. */
  function inOurWords(error: unknown, signal: AbortSignal): Failure {
    const failure = explain(error, signal);
    return failure instanceof ToolRefusal ? new OutsideError('The server refused to list its tools.') : failure;
  }

  try {
    // An event source that is closed while it opens never says so.
    const opening = unlessAborted(client.connect(transport as Parameters<Client['connect']>[0]), ended.signal);
    await unlessAborted(opening, signal);
  } catch (error) {
    const failure = inOurWords(error, signal);
    end(failure);
    throw failure;
  }
  isOpen = true;
  const isStateful = !streamable || streamable.sessionId !== undefined;

  return {
    get isClosed() {
      return ending !== undefined;
    },
    isStateful,
    wasForgotten: (error) => hasStatus(error, 400, 404) && isStateful,
    async listTools(signal) {
      const tools = new Map<string, ListedTool>();
      let cursor: string | undefined;
      let total = 0;
      for (let pages = 0; pages < MAX_PAGES && tools.size < MAX_TOOLS; pages++) {
        // With a signal of its own: the client listens to it for good, and would cancel each page that is long here.
        const page = await withDeadline(
          SDK_TIMEOUT_MS,
          (signal) =>
            client.request({ method: 'tools/list', params: { cursor } }, toolPage, { signal, timeout: SDK_TIMEOUT_MS }),
          signal,
        ).catch((error) => Promise.reject(inOurWords(error, signal)));
        for (const each of page.tools.slice(0, MAX_TOOLS - tools.size)) {
          const { data } = listedTool.safeParse(each);
          const length = data && lengthOf(data);
          if (!length || data.execution.taskSupport === 'required') continue;
          total += length;
          if (total > MAX_TOOLS_LENGTH) throw new OutsideError('The server’s list of tools is too large.');
          tools.set(data.name, data);
        }
        cursor = page.nextCursor ?? undefined;
        if (!cursor) break;
      }
      return [...tools.values()];
    },
    callTool: (name, args, signal) =>
      client
        .request({ method: 'tools/call', params: { name, arguments: args } }, types.CallToolResultSchema, {
          signal,
          timeout: SDK_TIMEOUT_MS,
        })
        .catch((error) => Promise.reject(explain(error, signal))),
    close() {
      const finish = () => end(new OutsideError('The connection was closed before the answer came.'));
      if (ending || !streamable?.sessionId) return finish();
      // Lets the server free the session, and a cancellation that is on its way arrive.
      unlessAborted(streamable.terminateSession(), AbortSignal.timeout(GOODBYE_MS)).then(finish, finish);
    },
  };
}
