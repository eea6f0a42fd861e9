import { resolve } from 'node:path';
import { configFromEnv, configWarnings } from './core/config';
import { AlreadyRunning } from './core/data-folder';
import { reservePort } from './core/reserve-port';

/** What whoever started the server can do about it. */
function explain(error: unknown): string {
  const { code, port, path } = error as NodeJS.ErrnoException & { port?: number };
  if (code === 'EADDRINUSE') return `Port ${port} is taken by another program. Choose another with NUVRA_SERVER_PORT.`;
  if (code === 'EACCES') return `The server may not use ${path ?? `port ${port}`}.`;
  if (code?.startsWith('SQLITE_')) return `The server can’t use its database: ${(error as Error).message}.`;
  return error instanceof Error ? error.message : String(error);
}

// One broken message must not put out everyone else. What counts is in the database.
process.on('uncaughtException', (error) => console.error('[server]', error));

// Started by the app's launcher, it goes when that is gone.
const hasLauncher = process.connected;
// Meant for this process alone, not for the programs that it starts.
if (hasLauncher) delete process.env.MALLOC_ARENA_MAX;
const notifyLauncher = (news: { address: string } | { failure: string }) => process.connected && process.send?.(news);

try {
  const config = configFromEnv();
  const port = await reservePort(config);
  notifyLauncher({ address: port.url });
  const [{ startServer }, { features }, { personByToken }] = await Promise.all([
    import('./core/server'),
    import('./features'),
    import('./accounts/tokens'),
  ]).catch((error) => {
    port.giveUp();
    throw error;
  });
  const server = await startServer(config, features, ({ db }, token) => personByToken(db, token), port);
  console.log(`Nuvra server listening on ${server.url}`);
  if (!hasLauncher) console.log(`Its data lie in ${resolve(config.dataDir)}`);
  for (const warning of configWarnings()) console.warn(warning);
  let stopping = false;
  const stop = async () => {
    if (stopping) return;
    stopping = true;
    // A client that never answers the goodbye holds nobody up.
    setTimeout(() => process.exit(0), 3000).unref();
    await server.close();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, stop);
  process.on('disconnect', stop);
  if (hasLauncher && !process.connected) await stop();
} catch (error) {
  // Whoever starts the server wants its address, not this very process.
  if (error instanceof AlreadyRunning) {
    console.log(`Nuvra server listening on ${error.url}`);
    if (!hasLauncher) console.log('It was running already, so no second one starts.');
  } else {
    console.error(explain(error));
    notifyLauncher({ failure: explain(error) });
    process.exitCode = 1;
  }
}
