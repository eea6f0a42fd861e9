import type { EventEmitter } from 'node:events';
import Fastify, { type FastifyInstance, type FastifyReply, type FastifyTypeProvider } from 'fastify';
import type { Socket, Server as SocketServer } from 'socket.io';
import type { z } from 'zod';
import type { ChatMessage } from '../../common/chat';
import { TOO_LARGE } from '../../common/request-limit';
import type { WorkspaceGitSnapshot } from '../../common/worker';
import type { ApiErrorBody } from '../../common/workspaces';
import type { ServerConfig } from './config';
import type { Database, Schema } from './database';
import { Failure, sentenceFor } from './failure';
import { parseLimited } from './limited-parse';
import type { Once } from './once';
import { sendFailurePage } from './pages/page';
import { letOthersOn, readBody } from './read-body';
import type { Secrets } from './secrets';

/** The signed-in person behind a request or a socket. */
export interface Person {
  id: string;
  email: string;
  name: string;
  /** Which of the person's sign-ins this is. */
  tokenId: string;
}

declare module 'fastify' {
  interface FastifyRequest {
    /** Set on every route of the API that isn't marked open. */
    person: Person;
  }
  interface FastifyInstance {
    once: Once;
  }
  interface FastifyContextConfig {
    /** Answers without a sign-in. */
    open?: boolean;
  }
}

interface ZodTypes extends FastifyTypeProvider {
  validator: this['schema'] extends z.ZodType ? z.output<this['schema']> : unknown;
}

export type App = FastifyInstance<
  import('node:http').Server,
  import('node:http').IncomingMessage,
  import('node:http').ServerResponse,
  import('fastify').FastifyBaseLogger,
  ZodTypes
>;

/** Which connection of the root namespace a feature serves, told by the query key that it carries. */
export type RootSocketKind = 'roomId' | 'workspace' | 'notifications';

/** What one feature does that others must act on. Listeners run at once, within the transaction that stores it if there is one. */
export interface ServerEvents {
  /** The person has another name or picture. */
  'profile-changed': [personId: string];
  /** The person has another role in a workspace, or their first one. */
  'role-changed': [personId: string];
  /** The person was put out of a workspace; their rights there have ended already. */
  'member-gone': [orgId: string, personId: string];
  /** A machine was removed; its id may come back as a new one. */
  'machine-removed': [machineId: string];
  /** A machine has other tools or another limit. */
  'machine-changed': [machineId: string];
  /** The server takes connections and knows its addresses. */
  listening: [];
  /** A workspace is about to be deleted with everything that refers to it. */
  'workspace-ending': [orgId: string];
  /** A room has another approval mode, where it may have `hadNone` before. */
  'approvals-changed': [roomId: string, hadNone: boolean];
  /** A room became private, or open to its team. */
  'room-visibility': [orgId: string, roomId: string];
  /** The person was put out of a room and can't open it any more. */
  'room-lost': [orgId: string, personId: string];
  /** A run is over, however it ended. Emitted after the commit. */
  'run-ended': [runId: string];
  /** A run's tool has edited or run something without asking first, as it was told to. Emitted after the commit. */
  'acted-unasked': [runId: string];
  /** A connection to an outside service has a new key or address. */
  'connection-changed': [connectionId: string];
  /** A connection to an outside service was removed. */
  'connection-removed': [connectionId: string];
  /** A skill is about to be changed or deleted, in this transaction. */
  'skill-changing': [skillId: string];
  /** What waits for somebody's yes to go through this connection can't any more, for this reason. */
  'held-calls-void': [connectionId: string, reason: string];
  /** Agents may use fewer outside tools than before: all of a workspace's, or those of one connection. */
  'tools-withdrawn': [orgId: string, connectionId?: string];
  /** Somebody has looked at what git says of an agent's folder on a machine, which was asked at that time. */
  'git-read': [
    seat: { id: string; room_id: string },
    folder: string,
    snapshot: WorkspaceGitSnapshot,
    from: { machineId: string; askedAt: number },
  ];
  /** A message was stored whole, or has stopped streaming. It comes again with each later change. */
  'message-settled': [message: ChatMessage];
  /**
   * A person's post in a space was stored; of a post to several agents this is the first copy, and the only event. A
   * `Failure` that a listener throws refuses the post.
   */
  'space-post': [post: ChatMessage];
}

/** What every feature can use. Features use each other by importing functions that take this or the database. */
export interface ServerContext {
  config: ServerConfig;
  db: Database;
  secrets: Secrets;
  io: SocketServer;
  events: EventEmitter<ServerEvents>;
  /** The address that people's browsers use. */
  webUrl(): string;
  /** The address that the app and other computers use. For runs: `serverUrlFor`. */
  serverUrl(): string;
  /** The address that the server listens on, for what runs on its own computer. */
  listenUrl(): string;
  /**
   * Serves connections of the root namespace. The handler is called in the connect event itself, so that it can put
   * its listeners in place before anything that the client has buffered arrives.
   */
  onRootSocket(kind: RootSocketKind, connect: (socket: Socket, person: Person, value: string) => void): void;
  /** From `listening` until the server begins to stop. What isn't done by then is left to the next one. */
  isOpen(): boolean;
  /** Runs when the server stops, newest first. */
  onClose(stop: () => void | Promise<void>): void;
}

/** One feature of the server: its tables and what it answers. */
export interface Feature extends Schema {
  /** Routes are given below the API's base; pages for browsers go to `site`. */
  register(api: App, ctx: ServerContext, site: App): void;
}

/** Everybody can post to the pages, so they take little. */
const PAGE_BODY_LIMIT = 64 * 1024;
/** How long a request may take to arrive: enough for the largest file on a slow line, and not for ever. */
const ARRIVAL_MS = 10 * 60_000;

const tooLarge = () => new Failure(413, TOO_LARGE);

const noCompiler = () => () => {
  throw new Error('A route has a schema that zod does not check.');
};

const isApi = (url: string) => url.startsWith('/api/');

export function createApp({ webUrl }: Pick<ServerConfig, 'webUrl'>, once: Once): App {
  const app = Fastify({
    bodyLimit: PAGE_BODY_LIMIT,
    requestTimeout: ARRIVAL_MS,
    // Zod checks every schema. Fastify's own compilers would only slow the start, and the build leaves them out.
    schemaController: { compilersFactory: { buildValidator: noCompiler, buildSerializer: noCompiler } },
    // With an address of its own the server stands behind a proxy, which tells who is asking.
    trustProxy: webUrl !== null && 'loopback',
    // HEAD is answered as GET is, without the body. A second route for each would make every start longer.
    exposeHeadRoutes: false,
    rewriteUrl(request) {
      if (request.method === 'HEAD') request.method = 'GET';
      return request.url!;
    },
    // Every value is one text: a parameter given twice counts once.
    routerOptions: { maxParamLength: 512, querystringParser: (text) => Object.fromEntries(new URLSearchParams(text)) },
  }).withTypeProvider<ZodTypes>();
  app.decorate('once', once);

  // A request without a body counts as an empty record.
  app.setValidatorCompiler<z.ZodType>(({ schema }) => (data) => {
    const result = parseLimited(schema, data ?? {}, {
      error: ({ path }) => `The request has no valid “${path?.join('.') || 'body'}”.`,
    });
    return result.success ? { value: result.data } : { error: new Error(result.error.issues[0]?.message) };
  });

  app.removeAllContentTypeParsers();
  // Some requests announce JSON and carry nothing.
  const parseJson = app.getDefaultJsonParser('error', 'error');
  app.addContentTypeParser('application/json', (request, payload, done) => {
    readBody(request, payload)
      .then(async (body) => {
        if (body === '') return done(null, undefined);
        if (body === null) return done(tooLarge());
        await letOthersOn(body);
        parseJson(request, body, (error, parsed) => void letOthersOn(body).then(() => done(error, parsed)));
      })
      .catch(() => done(new Failure(400, 'The request didn’t arrive whole.')));
  });
  // Only pages post forms, but the API's larger limit would let one through.
  app.addContentTypeParser(
    'application/x-www-form-urlencoded',
    { parseAs: 'string' },
    (_request, body: string, done) =>
      body.length > PAGE_BODY_LIMIT ? done(tooLarge()) : done(null, Object.fromEntries(new URLSearchParams(body))),
  );

  const refuse = (request: { url: string }, reply: FastifyReply, status: number, body: ApiErrorBody) =>
    isApi(request.url) ? reply.status(status).send(body) : sendFailurePage(reply, status, body.error);

  app.setErrorHandler((error: Error & { statusCode?: number }, request, reply) => {
    if (error instanceof Failure) {
      const { status, message, code, about } = error;
      return refuse(request, reply, status, { error: message, code, about });
    }
    const status = error.statusCode ?? 500;
    if (status >= 500) console.error('[server]', request.method, request.routeOptions.url, error);
    const sentence = status === 413 ? tooLarge().message : status >= 500 ? sentenceFor(error) : error.message;
    return refuse(request, reply, status, { error: sentence });
  });
  app.setNotFoundHandler((request, reply) =>
    refuse(request, reply, 404, {
      error: isApi(request.url)
        ? 'There is nothing at that address.'
        : 'This address has no page here. If it comes from Nuvra, open it in the app.',
    }),
  );
  return app;
}
