import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Server as SocketServer, type Socket } from 'socket.io';
import { type App, createApp, type Family, type Person, type RootSocketKind, type Workshop } from './app';
import { DEFAULT_PORT, type ServerConfig } from './config';
import { migrate, openDatabase } from './database';
import { Failure } from './failure';
import { openSecrets } from './secrets';

export interface RunningServer {
  url: string;
  close(): Promise<void>;
}

type Authenticate = (shop: Workshop, token: string) => Person | null;

/** The page origin of the app; its own windows get these headers from the host, ordinary browsers from here. */
const CORS = {
  'Access-Control-Allow-Origin': 'http://nuvra.localhost',
  Vary: 'Origin',
  'Access-Control-Expose-Headers': 'Content-Disposition',
};

export async function startServer(config: ServerConfig, families: Family[], authenticate: Authenticate): Promise<RunningServer> {
  mkdirSync(config.dataDir, { recursive: true, mode: 0o700 });
  const db = openDatabase(join(config.dataDir, 'server.db'));
  migrate(db, families);
  const secrets = openSecrets(join(config.dataDir, 'secret.key'));

  const app = createApp();
  const io = new SocketServer(app.server, { maxHttpBufferSize: 32 << 20, serveClient: false, cors: { origin: CORS['Access-Control-Allow-Origin'] } });
  const stops: (() => void | Promise<void>)[] = [];
  const rootSockets = new Map<RootSocketKind, Parameters<Workshop['onRootSocket']>[1]>();
  let url = '';
  const shop: Workshop = {
    config,
    db,
    secrets,
    io,
    webUrl: () => config.webUrl ?? url,
    onRootSocket: (kind, connect) => void rootSockets.set(kind, connect),
    onClose: (stop) => void stops.unshift(stop),
  };

  const personOf = (token: unknown) => (typeof token === 'string' && token ? authenticate(shop, token) : null);

  // Refused for good only: after a refusal the clients stay away.
  io.use((socket, next) => {
    const person = personOf(socket.handshake.auth.token);
    if (!person) return next(new Error('Sign in again.'));
    socket.data.person = person;
    next();
  });
  io.on('connection', (socket: Socket) => {
    const person = socket.data.person as Person;
    socket.join([`person:${person.id}`, `token:${person.tokenId}`]);
    for (const [kind, connect] of rootSockets) {
      const value = socket.handshake.query[kind];
      if (typeof value === 'string') return connect(socket, person, value);
    }
    socket.disconnect(true);
  });

  app.addHook('onRequest', async (request, reply) => {
    reply.headers(CORS);
    if (request.method === 'OPTIONS') {
      return reply
        .headers({
          'Access-Control-Allow-Headers': 'Authorization, Content-Type, X-Requested-With',
          'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
          'Access-Control-Max-Age': '600',
        })
        .status(204)
        .send();
    }
  });
  await app.register(
    async (api) => {
      api.addHook('onRequest', async (request) => {
        if (request.routeOptions.config.open || !request.routeOptions.url) return;
        const person = personOf(request.headers.authorization?.match(/^Bearer (.+)$/)?.[1]);
        if (!person) throw new Failure(401, 'Sign in again.');
        request.person = person;
      });
      for (const family of families) family.register(api as unknown as App, shop, app);
    },
    { prefix: '/api' },
  );

  url = await listen(app, config);
  return {
    url,
    async close() {
      for (const stop of stops) await stop();
      await io.close();
      await app.close();
      db.close();
    },
  };
}

/** A saved sign-in counts for one exact address, so the server comes back to the port that it had last. */
async function listen(app: App, config: ServerConfig): Promise<string> {
  const portFile = join(config.dataDir, 'port');
  const host = config.host;
  const address = () => `http://${host.includes(':') ? `[${host}]` : host}:${(app.server.address() as AddressInfo).port}`;
  if (config.port !== null) {
    await app.listen({ host, port: config.port });
    return address();
  }
  let kept = DEFAULT_PORT;
  try {
    kept = Number(readFileSync(portFile, 'utf8')) || DEFAULT_PORT;
  } catch {}
  try {
    await app.listen({ host, port: kept });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    await app.listen({ host, port: 0 });
  }
  writeFileSync(portFile, String((app.server.address() as AddressInfo).port));
  return address();
}
