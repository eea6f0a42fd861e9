import { randomUUID } from 'node:crypto';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { AGE_HEADER, CALL_HEADER, REPEATED_HEADER } from '../../common/worker';
import type { McpServerSpec } from './backend';
import { asText, compactJson, parseRecord } from './events/json';

// Agent tools give up a call as soon as its line is lost, and some of them all later calls too. So they call here, and
// what they ask is brought to the workspace again until that has answered. It does each call once.

/** While a call waits, the workspace sends white space twice in this time. */
const MAX_SILENCE_MS = 60_000;
const MAX_PAUSE_MS = 4000;
/** Agent tools give up an answer that hasn't begun after a minute, though the workspace may be away for longer. */
const BEAT_MS = 25_000;
/** For so long the workspace waits for a call whose line was lost. */
const PATIENCE_MS = 5 * 60_000;

/** A proxy says so when the workspace behind it is away. */
const saysAway = (status: number) => status >= 502 && status <= 504;

export interface ToolRelay {
  /** As the run's tool is to reach them. */
  servers: Record<string, McpServerSpec>;
  close(): void;
}

const asTold = ({ resumes: _, ...server }: McpServerSpec): McpServerSpec => server;

/** All programs and web pages of this computer reach the relay, but only the run's own tool knows its secret. */
const isFromItsTool = ({ headers }: IncomingMessage, server: McpServerSpec) =>
  Object.entries(server.headers).every(([name, value]) => headers[name.toLowerCase()] === value);

/** Stands between a run's tool and those of its servers that know a call again; with `isOff` it stands aside. */
export async function startToolRelay(
  servers: Record<string, McpServerSpec> = {},
  { isOff = false } = {},
): Promise<ToolRelay> {
  const entries = Object.entries(servers);
  if (isOff || !entries.some(([, { resumes }]) => resumes)) {
    return { servers: Object.fromEntries(entries.map(([name, server]) => [name, asTold(server)])), close() {} };
  }
  // A tool that was held up would send its next call into a connection that is being closed.
  const door = http.createServer({ keepAliveTimeout: 0 }, (request, response) => {
    const name = request.url?.slice(1) ?? '';
    const server = Object.hasOwn(servers, name) ? servers[name] : undefined;
    if (server?.resumes && isFromItsTool(request, server))
      relay(request, response, server).catch(() => response.destroy());
    else response.writeHead(404).end();
  });
  await new Promise<void>((listening, fail) => door.once('error', fail).listen(0, '127.0.0.1', listening));
  const { port } = door.address() as AddressInfo;
  const led = (name: string, server: McpServerSpec) =>
    server.resumes ? { ...asTold(server), url: `http://127.0.0.1:${port}/${name}` } : server;
  return {
    servers: Object.fromEntries(entries.map(([name, server]) => [name, led(name, server)])),
    close() {
      door.close();
      door.closeAllConnections();
    },
  };
}

/** Shows the tool that its call is under way. */
function keepAlive(response: ServerResponse): void {
  const beat = setInterval(() => {
    if (response.writableEnded) return;
    if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' });
    response.write(':\n\n');
  }, BEAT_MS);
  response.once('close', () => clearInterval(beat));
}

/** The workspace takes a lost line for no more than that, and people's yes would still have the call carried out. */
async function callOff({ url, headers }: McpServerSpec, id: string): Promise<void> {
  // Not by the tool's own number: each of its conversations counts from the start.
  const body = JSON.stringify({ jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: id } });
  const accept = 'application/json, text/event-stream';
  const more = { accept, 'content-type': 'application/json' };
  const until = Date.now() + PATIENCE_MS;
  for (let pause = 250; Date.now() < until; pause = Math.min(2 * pause, MAX_PAUSE_MS)) {
    const signal = AbortSignal.timeout(MAX_SILENCE_MS);
    const isTold = await fetch(url, { method: 'POST', headers: { ...headers, ...more }, body, signal }).then(
      ({ status }) => !saysAway(status),
      () => false,
    );
    if (isTold) return;
    await delay(pause, undefined, { ref: false });
  }
}

async function relay(request: IncomingMessage, response: ServerResponse, server: McpServerSpec): Promise<void> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const body = Buffer.concat(chunks);
  const isCall = body.length > 0 && JSON.parse(body.toString()).method === 'tools/call';
  if (isCall) keepAlive(response);
  const id = randomUUID();
  // By the clock: it counts the time that this computer sleeps.
  const since = Date.now();
  let mayHaveArrived = false;
  for (let pause = 250; !response.destroyed; pause = Math.min(2 * pause, MAX_PAUSE_MS)) {
    const repeated = { [REPEATED_HEADER]: '1', [AGE_HEADER]: String(Date.now() - since) };
    const headers = { [CALL_HEADER]: id, ...(mayHaveArrived && repeated) };
    const end = await bring(request, response, server, body, headers);
    if (end === 'answered') return;
    mayHaveArrived ||= end === 'lost';
    if (!response.destroyed) await delay(pause);
  }
  if (isCall) await callOff(server, id);
}

/** These say something of one line only. */
const OF_ONE_LINE = [
  'host',
  'connection',
  'keep-alive',
  'content-length',
  'transfer-encoding',
  'accept-encoding',
  'expect',
];
const without = (headers: http.IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !OF_ONE_LINE.includes(name)));

const NEW_LINE = 10;

/** Where in this piece the last whole event ends, after its empty line; 0 if none does. */
function endOfEvents(before: Buffer | undefined, piece: Buffer): number {
  const last = piece.lastIndexOf('\n\n');
  if (last >= 0) return last + 2;
  return before?.at(-1) === NEW_LINE && piece[0] === NEW_LINE ? 1 : 0;
}

function refusalEvent(body: Buffer, refusal: string): string {
  const { id } = parseRecord(body.toString()) ?? {};
  const error = { code: -32000, message: asText(parseRecord(refusal)?.error) || 'The workspace refused this call.' };
  return `event: message\ndata: ${compactJson({ jsonrpc: '2.0', id, error })}\n\n`;
}

function bring(
  request: IncomingMessage,
  response: ServerResponse,
  { url }: McpServerSpec,
  body: Buffer,
  headers: Record<string, string>,
): Promise<'answered' | 'lost' | 'unreached'> {
  return new Promise((done) => {
    let isConnected = false;
    const over = (end: 'answered' | 'lost') => {
      clearTimeout(silence);
      response.off('close', hangUp);
      done(end === 'lost' && !isConnected ? 'unreached' : end);
      if (end === 'lost') way.destroy();
    };
    const lost = () => over('lost');
    const silence = setTimeout(lost, MAX_SILENCE_MS);
    const isSecure = url.startsWith('https:');
    const way = (isSecure ? https : http).request(
      url,
      {
        method: request.method,
        agent: false,
        headers: { ...without(request.headers), ...headers, 'content-length': body.length },
      },
      (answer) => {
        const { statusCode = 502 } = answer;
        if (saysAway(statusCode)) return lost();
        const hasEvents = answer.headers['content-type']?.includes('event-stream');
        const begin = () => response.headersSent || response.writeHead(statusCode, without(answer.headers));
        if (hasEvents) begin();
        // What comes after a lost line begins with a whole event.
        let rest: Buffer[] = [];
        answer.on('data', (chunk: Buffer) => {
          silence.refresh();
          const end = hasEvents ? endOfEvents(rest.at(-1), chunk) : 0;
          if (end === 0) return void rest.push(chunk);
          for (const piece of [...rest, chunk.subarray(0, end)]) response.write(piece);
          rest = [chunk.subarray(end)];
        });
        answer.on('end', () => {
          if (!answer.complete) return lost();
          const last = Buffer.concat(rest);
          // Where the answer has begun with events, a refusal is one too.
          const isLate = !hasEvents && response.headersSent;
          begin();
          response.end(isLate ? refusalEvent(body, last.toString()) : last);
          over('answered');
        });
        answer.on('error', lost);
        answer.on('close', lost);
      },
    );
    const hangUp = () => way.destroy();
    response.once('close', hangUp);
    // Before that nothing of the call is sent.
    way.on('socket', (socket) => socket.once(isSecure ? 'secureConnect' : 'connect', () => (isConnected = true)));
    way.on('error', lost);
    way.end(body);
  });
}
