import { randomUUID } from 'node:crypto';
import http, { type IncomingMessage, type ServerResponse } from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { CALL_HEADER, REPEATED_HEADER } from '../../common/worker';
import type { McpServerSpec } from './backend';

// Agent tools give up a call as soon as its line is lost, and some of them all later calls too. So they call here, and
// what they ask is brought to the workspace again until that has answered. It does each call once.

/** While a call waits, the workspace sends white space twice in this time. */
const MAX_SILENCE_MS = 60_000;
const MAX_PAUSE_MS = 4000;

export interface ToolRelay {
  /** As the run's tool is to reach them. */
  servers: Record<string, McpServerSpec>;
  close(): void;
}

const asTold = ({ resumes: _, ...server }: McpServerSpec): McpServerSpec => server;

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
    if (server?.resumes) relay(request, response, server).catch(() => response.destroy());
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

/** The workspace takes a lost line for no more than that. */
function callOff({ url, headers }: McpServerSpec, body: Buffer): void {
  const { id: requestId, method } = JSON.parse(body.toString());
  if (method !== 'tools/call') return;
  const note = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId } };
  const accept = 'application/json, text/event-stream';
  const more = { accept, 'content-type': 'application/json' };
  fetch(url, { method: 'POST', headers: { ...headers, ...more }, body: JSON.stringify(note) }).catch(() => {});
}

async function relay(request: IncomingMessage, response: ServerResponse, server: McpServerSpec): Promise<void> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const body = Buffer.concat(chunks);
  const id = randomUUID();
  let mayHaveArrived = false;
  for (let pause = 250; !response.destroyed; pause = Math.min(2 * pause, MAX_PAUSE_MS)) {
    const headers = { [CALL_HEADER]: id, ...(mayHaveArrived && { [REPEATED_HEADER]: '1' }) };
    const end = await bring(request, response, server, body, headers);
    if (end === 'answered') return;
    mayHaveArrived ||= end === 'lost';
    if (!response.destroyed) await delay(pause);
  }
  callOff(server, body);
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
    const way = (url.startsWith('https:') ? https : http).request(
      url,
      {
        method: request.method,
        agent: false,
        headers: { ...without(request.headers), ...headers, 'content-length': body.length },
      },
      (answer) => {
        const { statusCode = 502 } = answer;
        // A proxy says so when the workspace behind it is away.
        if (statusCode >= 502 && statusCode <= 504) return lost();
        if (!response.headersSent) response.writeHead(statusCode, without(answer.headers));
        // What comes after a lost line begins with a whole event.
        let rest = Buffer.alloc(0);
        answer.on('data', (chunk: Buffer) => {
          silence.refresh();
          rest = Buffer.concat([rest, chunk]);
          const end = rest.lastIndexOf('\n\n') + 2;
          if (end < 2 || !answer.headers['content-type']?.includes('event-stream')) return;
          response.write(rest.subarray(0, end));
          rest = rest.subarray(end);
        });
        answer.on('end', () => {
          if (!answer.complete) return lost();
          response.end(rest);
          over('answered');
        });
        answer.on('error', lost);
        answer.on('close', lost);
      },
    );
    const hangUp = () => way.destroy();
    response.once('close', hangUp);
    way.on('socket', (socket) => socket.once('connect', () => (isConnected = true)));
    way.on('error', lost);
    way.end(body);
  });
}
