import { existsSync, rmSync, statSync, writeFileSync } from 'node:fs';
import module from 'node:module';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { configFromEnv, configWarnings } from './core/config';
import { AlreadyRunning, takeDataFolder } from './core/data-folder';
import { isDiskFull } from './core/failure';
import { reservePort } from './core/reserve-port';

// From version 22 on, Node can keep what it has compiled, so that the next start takes a tenth less. Only in a folder of
// one's own: what root leaves elsewhere, its owner couldn't clear away.
const { enableCompileCache } = module as { enableCompileCache?: (folder: string) => void };
const build = join(import.meta.dirname, '..');
if (statSync(build).uid === (process.getuid?.() ?? 0)) enableCompileCache?.(join(build, 'compiled'));

/** What whoever started the server can do about it. */
function explain(error: unknown, folder: string): string {
  const { code, port, path } = error as NodeJS.ErrnoException & { port?: number };
  if (isDiskFull(code)) return `The disk is full. Make room for ${folder}.`;
  if (/^SQLITE_(CORRUPT|NOTADB)/.test(code ?? '')) {
    return `The server’s database is damaged. Put a backup in the place of ${folder} and start again.`;
  }
  if (/^SQLITE_(READONLY|CANTOPEN)/.test(code ?? '')) return `The server may not write to all files in ${folder}.`;
  if (code === 'EADDRINUSE') return `Port ${port} is taken by another program. Choose another with NUVRA_SERVER_PORT.`;
  if (code === 'EACCES') return `The server may not use ${path ?? `port ${port}`}.`;
  if (code?.startsWith('SQLITE_')) return `The server can’t use its database: ${(error as Error).message}.`;
  return error instanceof Error ? error.message : String(error);
}

// One broken message must not put out everyone else. What counts is in the database.
// A closed terminal takes no report, and the failure to write one must not be the next.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
process.on('uncaughtException', (error) => console.error('[server]', error));

// Started by the app's launcher, it goes when that is gone.
const hasLauncher = process.connected;
// Meant for this process alone, not for the programs that it starts.
if (hasLauncher) delete process.env.MALLOC_ARENA_MAX;
const notifyLauncher = (news: { address: string } | { failure: string }) => process.connected && process.send?.(news);

let folder = 'its data';
/** Is there while the server that works with the data is an app's own. */
const ofApp = () => join(folder, 'of-app');

function noteOwner(): void {
  try {
    if (hasLauncher) writeFileSync(ofApp(), '');
    else rmSync(ofApp(), { force: true });
  } catch (error) {
    // Only a second app would need it.
    console.error('[server]', error);
  }
}

// Trouble with the database is met anywhere, and a trace alone tells nobody what to do about it.
const log = console.error;
console.error = (...parts) => {
  log(...parts);
  for (const part of parts) {
    if (/^SQLITE_(CORRUPT|NOTADB|FULL|IOERR|READONLY|CANTOPEN)/.test(Object(part).code)) log(explain(part, folder));
  }
};

/** Asks for the folder itself: a server that was killed leaves its address there. */
async function untilFree(): Promise<void> {
  while (process.connected) {
    try {
      return (await takeDataFolder(folder)).release();
    } catch (error) {
      // The next start tells of other trouble.
      if (!(error instanceof AlreadyRunning)) return;
    }
    await sleep(1000);
  }
}

try {
  const config = configFromEnv();
  folder = resolve(config.dataDir);
  // A signal to npm reaches its server up to a second later.
  const port = await reservePort(config, hasLauncher ? 0 : 2000);
  notifyLauncher({ address: port.url });
  // Before anybody else can read where this server answers.
  noteOwner();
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
  if (!hasLauncher) console.log(`Its data lie in ${folder}`);
  // Which is a surprise where it had some.
  if (!hasLauncher && server.isNew)
    console.log('It is a new server: whoever opens it first creates the first account.');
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
    console.log(`Nuvra server listening on ${error.url}${error.webUrl && ` as ${error.webUrl}`}`);
    if (!hasLauncher) console.log('It was running already, so no second one starts.');
    else if (existsSync(ofApp())) {
      // It ends with its app. This one's app goes on, and then its launcher starts another.
      await untilFree();
      process.exitCode = 1;
    }
  } else {
    const failure = explain(error, folder);
    console.error(failure);
    notifyLauncher({ failure });
    process.exitCode = 1;
  }
}
