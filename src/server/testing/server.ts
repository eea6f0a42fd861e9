import { copyFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { io as connect, type Socket } from 'socket.io-client';
import { freePort } from '../../../test/free-port';
import { WAIT_MS } from '../../../test/limits';
import { removeFolder } from '../../../test/remove-folder';
import { hashPassword } from '../accounts/passwords';
import { createPerson } from '../accounts/people';
import { issueToken, personByToken } from '../accounts/tokens';
import type { Feature, ServerContext } from '../core/app';
import { configFromEnv, type ServerConfig } from '../core/config';
import { migrate, openDatabase } from '../core/database';
import { type RunningServer, startServer } from '../core/server';
import { features as allFeatures } from '../features';

export interface Answer<T> {
  status: number;
  body: T;
}

/** Somebody who is signed in, with the calls that the app would make for them. */
export interface TestPerson {
  id: string;
  name: string;
  email: string;
  token: string;
  personalId: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests read whatever the server answers
  call<T = any>(method: string, path: string, body?: unknown): Promise<Answer<T>>;
  /**
   * A connected socket. Fails with the server's sentence when the handshake is refused. What the server says at once is
   * heard only by listeners that `prepare` puts in place.
   */
  socket(query: Record<string, string>, namespace?: string, prepare?: (socket: Socket) => void): Promise<Socket>;
  /** The same with another token, such as a machine's own. */
  socketWith(token: string): TestPerson['socket'];
}

export interface TestServer {
  /** The running server from inside, for what no request shows. */
  readonly ctx: ServerContext;
  readonly url: string;
  /** A new account, signed in. Everybody's password is "correct horse". */
  person(name: string): Promise<TestPerson>;
  restart(): Promise<void>;
  close(): Promise<void>;
}

export const PASSWORD = 'correct horse';

/** The calls that the app makes with a token, also to a server in another process. Opened sockets go into `sockets`. */
export function clientOf(url: string, token: string, sockets: Socket[]): Pick<TestPerson, 'call' | 'socket'> {
  return {
    async call(method, path, body) {
      const response = await fetch(`${url}/api${path}`, {
        method,
        headers: {
          Authorization: `Bearer ${token}`,
          // A line that was kept may be closed just as a busy test uses it again.
          Connection: 'close',
          ...(body !== undefined && { 'Content-Type': 'application/json' }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      });
      const text = await response.text();
      return { status: response.status, body: text ? JSON.parse(text) : null };
    },
    socket(query, namespace = '', prepare) {
      const socket = connect(url + namespace, {
        query,
        auth: { token },
        transports: ['websocket'],
        forceNew: true,
        reconnectionDelay: 50,
        timeout: WAIT_MS,
      });
      sockets.push(socket);
      prepare?.(socket);
      return new Promise((done, fail) => {
        socket.once('connect', () => done(socket));
        socket.once('connect_error', fail);
      });
    },
  };
}

/** The real installer with an archive that holds nothing, so that tests need no build. */
function standInCliDir(dataDir: string): string {
  const folder = join(dataDir, 'cli');
  mkdirSync(folder);
  copyFileSync(join(import.meta.dirname, '../../main/worker/cli/install.sh'), join(folder, 'install.sh'));
  writeFileSync(join(folder, 'worker.tar.gz'), gzipSync(Buffer.alloc(10_240)));
  return folder;
}

let newStore: Buffer | undefined;

/** The store of a new server. Its tables come from hundreds of steps, which each process goes through once. */
function storeOfNewServer(): Buffer {
  if (!newStore) {
    const db = openDatabase(':memory:');
    migrate(db, allFeatures);
    newStore = db.serialize();
    db.close();
  }
  return newStore;
}

/** A server of its own on a free port, with its data in a folder that goes with it. */
export async function startTestServer(
  options: { features?: Feature[]; config?: Partial<ServerConfig> } = {},
): Promise<TestServer> {
  const dataDir = mkdtempSync(join(tmpdir(), 'nuvra-server-'));
  const config: ServerConfig = {
    ...configFromEnv({}),
    dataDir,
    cliDir: standInCliDir(dataDir),
    port: await freePort(),
    // Storing a key tries it out, and a test sends nothing outside.
    supermemoryApi: 'http://127.0.0.1:9',
    ...options.config,
  };
  if (!options.features) {
    writeFileSync(join(dataDir, 'server.db'), storeOfNewServer());
    writeFileSync(join(dataDir, 'secret.key'), 'new');
  }
  const sockets: Socket[] = [];
  let ctx!: ServerContext;
  const insight: Feature = {
    name: 'insight',
    migrations: [],
    register(_api, opened) {
      ctx = opened;
    },
  };
  const start = (port: number | null) =>
    startServer({ ...config, port }, [insight, ...(options.features ?? allFeatures)], ({ db }, token) =>
      personByToken(db, token),
    );
  let server: RunningServer = await start(config.port);
  const password = await hashPassword(PASSWORD, 1024);

  async function person(name: string): Promise<TestPerson> {
    const email = `${name.toLowerCase().replaceAll(' ', '.')}@example.com`;
    const row = createPerson(ctx.db, { email, name, password })!;
    const token = issueToken(ctx.db, row.id);
    const personal = ctx.db.prepare<[string], { id: string }>('SELECT id FROM orgs WHERE personal_of = ?').get(row.id)!;
    return {
      id: row.id,
      name,
      email,
      token,
      personalId: personal.id,
      ...clientOf(server.url, token, sockets),
      socketWith: (other) => clientOf(server.url, other, sockets).socket,
    };
  }

  return {
    get ctx() {
      return ctx;
    },
    get url() {
      return server.url;
    },
    person,
    async restart() {
      await server.close();
      // On the same port, as the app's sockets expect it.
      server = await start(null);
      // `fetch` may still hold sockets of the former server, on which the test's next request would fail.
      const answers = () => fetch(server.url, { method: 'HEAD', redirect: 'manual' }).then(Boolean, () => false);
      for (let tries = 0; tries < 50 && !(await answers()); tries++);
    },
    async close() {
      for (const socket of sockets) socket.disconnect();
      await server.close();
      removeFolder(dataDir);
    },
  };
}

/** Waits for the next event of a socket and gives its first argument. */
export function nextEvent<T>(socket: Socket, event: string, timeoutMs = WAIT_MS): Promise<T> {
  return new Promise((done, fail) => {
    const timer = setTimeout(() => fail(new Error(`No “${event}” came.`)), timeoutMs);
    socket.once(event, (payload: T) => {
      clearTimeout(timer);
      done(payload);
    });
  });
}
