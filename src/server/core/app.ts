import Fastify, { type FastifyInstance, type FastifyTypeProvider } from 'fastify';
import type { Server as SocketServer, Socket } from 'socket.io';
import type { z } from 'zod';
import type { ApiErrorBody } from '../../common/workspaces';
import type { ServerConfig } from './config';
import type { Database, Schema } from './database';
import { Failure } from './failure';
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
    /** Set on every route that isn't marked open. */
    person: Person;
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

/** Which connection of the root namespace a family serves, told by the query key that it carries. */
export type RootSocketKind = 'roomId' | 'workspace' | 'notifications';

/** What every family can use. Families use each other by importing functions that take this or the database. */
export interface Workshop {
  config: ServerConfig;
  db: Database;
  secrets: Secrets;
  io: SocketServer;
  /** The address that people's browsers use, known once the server listens. */
  webUrl(): string;
  /**
   * Serves connections of the root namespace. The handler is called in the connect event itself, so that it can put
   * its listeners in place before anything that the client has buffered arrives.
   */
  onRootSocket(kind: RootSocketKind, connect: (socket: Socket, person: Person, value: string) => void): void;
  /** Runs when the server stops, newest first. */
  onClose(stop: () => void | Promise<void>): void;
}

/** One family of the server: its tables and what it answers. */
export interface Family extends Schema {
  /** Routes are given below the API's base; pages for browsers go to `site`. */
  register(api: App, shop: Workshop, site: App): void;
}

const BODY_LIMIT = 48 * 1024 * 1024;

export function createApp(): App {
  const app = Fastify({ bodyLimit: BODY_LIMIT, forceCloseConnections: true, routerOptions: { maxParamLength: 512 } }).withTypeProvider<ZodTypes>();
  app.setValidatorCompiler<z.ZodType>(({ schema }) => (data) => {
    const result = schema.safeParse(data);
    return result.success ? { value: result.data } : { error: new Error(result.error.issues[0]?.message) };
  });
  // Some requests announce JSON and carry nothing.
  app.removeContentTypeParser('application/json');
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (_request, body, done) => {
    if (body === '') return done(null, undefined);
    try {
      done(null, JSON.parse(body as string));
    } catch {
      done(new Failure(400, 'That request is not valid JSON.'));
    }
  });
  app.setErrorHandler((error: Error & { statusCode?: number; validation?: unknown }, request, reply) => {
    const status = error instanceof Failure ? error.status : (error.statusCode ?? 500);
    if (status >= 500 && !(error instanceof Failure)) console.error('[server]', request.method, request.routeOptions.url, error);
    const body: ApiErrorBody =
      error instanceof Failure
        ? { error: error.message, ...(error.code && { code: error.code }) }
        : { error: status === 413 ? 'That is too large to send.' : status >= 500 ? 'Something went wrong on the server. Try again.' : error.message };
    return reply.status(status).send(body);
  });
  app.setNotFoundHandler((_request, reply) => reply.status(404).send({ error: 'There is nothing at that address.' }));
  return app;
}
