import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { userPrivateFolders } from '../../main/worker/gate-folders';
import { posixShellQuote } from '../../main/worker/process';
import { searchPath } from '../../main/worker/search-path';
import { FALLBACK_IDENTITY } from '../../main/worker/workspace/commit-identity';
import type { ServerContext } from '../core/app';
import { hostsAgents } from '../core/config';
import { conflict, Failure } from '../core/failure';
import { perServer } from '../core/per-server';
import { hashCode, newCode, newId } from '../core/secrets';
import { every } from '../core/timers';
import { afterCommit } from '../core/transaction';
import { githubToken } from '../keys/github';
import { machineLink } from '../machines/link';
import { MACHINE_CREDENTIAL } from '../machines/setup-tokens';
import { shells } from '../machines/shells';
import { runEngine } from '../runs/engine';
import type { HostedWorkerOrder } from './worker-process';

export const HOSTS_NONE =
  'This server doesn’t run agents itself. Start it with NUVRA_HOST_AGENTS=1 to allow that, or use a machine.';

export function requireHosting(ctx: ServerContext): void {
  if (!hostsAgents(ctx)) throw conflict(HOSTS_NONE);
}

/** An agent of ours, as far as running it goes. */
export interface HostedAgent {
  id: string;
  machine_id: string | null;
  repo_path: string | null;
  repo_url: string | null;
  starting_ref: string | null;
  branch: string | null;
}

/** What the ids of hosted agents' machines begin with. */
export const HOSTED_MACHINE = 'host_';

/** How long a worker without anything to do is kept. */
const IDLE_MS = 30 * 60_000;
/** Only for a worker that hangs: one that fails says so at once, and a busy server starts them slowly. */
const START_MS = 120_000;

interface RunningWorker {
  child: ChildProcess;
  connected: Promise<void>;
  /** The checkout while it is being made: everybody who needs the folder waits for the same one. */
  checkout?: Promise<void>;
  usedAt: number;
}

const workers = perServer((ctx) => {
  const running = new Map<string, RunningWorker>();
  const { events } = machineLink(ctx);
  const use = (machineId: string) => {
    const worker = running.get(machineId);
    if (worker) worker.usedAt = Date.now();
  };
  events.on('agent-event', use);
  events.on('terminal-output', use);
  every(ctx, 60_000, () => {
    for (const [machineId, { usedAt }] of running) {
      const isBusy = runEngine(ctx).isBusy(machineId) || shells(ctx).areOpenOn(machineId);
      if (!isBusy && Date.now() - usedAt > IDLE_MS) restHosted(ctx, machineId);
    }
  });
  ctx.onClose(() => {
    for (const machineId of running.keys()) restHosted(ctx, machineId);
  });
  return running;
});

const folderOf = ({ config }: ServerContext, agentId: string) => join(config.dataDir, 'agents', agentId);
/** Where the agent's tools keep what is theirs: settings, sign-ins, conversations. */
export const hostedHome = (ctx: ServerContext, agentId: string) => join(folderOf(ctx, agentId), 'home');

/** Makes the machine and the folder of a new agent that this server runs. Nothing starts before they are needed. */
export function createHostedMachine(
  ctx: ServerContext,
  agentId: string,
  personId: string,
): { machineId: string; folder: string } {
  requireHosting(ctx);
  const machineId = newId(HOSTED_MACHINE);
  const work = join(folderOf(ctx, agentId), 'work');
  ctx.db
    .prepare(
      `INSERT INTO machines (id, person_id, name, hostname, os, arch, client, max_concurrent, allowed_roots,
         hosted_agent, last_seen_at, created_at)
       VALUES (@id, @person, 'The workspace’s server', 'server', @os, @arch, 'cli', 1, @roots, @agent, @now, @now)`,
    )
    .run({
      id: machineId,
      person: personId,
      os: process.platform,
      arch: process.arch,
      roots: JSON.stringify([work]),
      agent: agentId,
      now: Date.now(),
    });
  return { machineId, folder: join(work, 'project') };
}

/** Starts the agent's worker if it isn't there, and waits until it is connected. */
export async function startHosted(ctx: ServerContext, agentId: string, machineId: string): Promise<RunningWorker> {
  requireHosting(ctx);
  const worker = workers(ctx).get(machineId) ?? start(ctx, agentId, machineId);
  worker.usedAt = Date.now();
  await worker.connected;
  return worker;
}

/** Starts the agent's worker, and gives it its checkout if it has none. */
export async function wakeHosted(ctx: ServerContext, agent: HostedAgent, orgId: string): Promise<void> {
  const worker = await startHosted(ctx, agent.id, agent.machine_id!);
  worker.checkout ??= prepareCheckout(ctx, agent, orgId).finally(() => {
    worker.checkout = undefined;
  });
  await worker.checkout;
}

async function prepareCheckout(ctx: ServerContext, agent: HostedAgent, orgId: string): Promise<void> {
  // Stays behind when the server dies meanwhile: what there is then is no whole repository.
  const unfinished = join(folderOf(ctx, agent.id), 'unfinished');
  if (existsSync(join(agent.repo_path!, '.git')) && !existsSync(unfinished)) return;
  await writeFile(unfinished, '');
  const token = githubToken(ctx, orgId);
  await machineLink(ctx).request(agent.machine_id!, 'worker:prepare-repo', {
    dir: 'project',
    ...(agent.repo_url && { repoUrl: agent.repo_url }),
    ...(agent.starting_ref && { ref: agent.starting_ref }),
    ...(agent.branch && { branch: agent.branch }),
    ...(token && { token }),
  });
  await rm(unfinished);
}

/** What an agent's processes may know of this computer: nothing of the server's own settings. */
const PASSED_ON = [
  ...['LANG', 'LC_ALL', 'TZ', 'TERM', 'USER', 'LOGNAME', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
  // Without these Windows starts no programs as usual.
  ...['PATHEXT', 'COMSPEC'],
];
/** Claude Code refuses to work for root unless whoever started the server vouches that nothing is at stake. */
const VOUCHED = ['IS_SANDBOX'];

export function hostedEnv(
  home: string,
  env: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): NodeJS.ProcessEnv {
  const passed = [...PASSED_ON, ...VOUCHED].flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]]));
  return {
    ...Object.fromEntries(passed),
    HOME: home,
    // There tools keep their sign-ins in these, and the system adds the person's own where they are missing.
    ...(platform === 'win32' && {
      USERPROFILE: home,
      APPDATA: join(home, 'AppData', 'Roaming'),
      LOCALAPPDATA: join(home, 'AppData', 'Local'),
    }),
    PATH: searchPath(env),
    SHELL: existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh',
  };
}

/** The program stands beside or above this file when it was built, and apart where the sources run, as in tests. */
function workerProgram(): string {
  const places = ['./hosted-worker.js', '../hosted-worker.js', '../../../dist/tests/hosted-worker.js'];
  const path = places.map((place) => fileURLToPath(new URL(place, import.meta.url))).find(existsSync);
  if (!path) throw new Error('The program of hosted agents is missing.');
  return path;
}

/** In one turn of the loop, so that several who need the worker at once get the same one. */
function start(ctx: ServerContext, agentId: string, machineId: string): RunningWorker {
  const { db } = ctx;
  const home = hostedHome(ctx, agentId);
  const credential = MACHINE_CREDENTIAL + newCode();
  db.prepare('UPDATE machines SET credential_hash = ? WHERE id = ?').run(hashCode(credential), machineId);
  mkdirSync(home, { recursive: true, mode: 0o700 });
  // Tools are started through a login shell, which would set another PATH.
  writeFileSync(join(home, '.profile'), `PATH=${posixShellQuote(searchPath())}\nexport PATH\n`);
  writeFallbackAuthor(home);
  const child = fork(workerProgram(), [], {
    cwd: home,
    // It asks GitHub whose token it has, to commit under that name.
    env: { ...hostedEnv(home), NUVRA_GITHUB_API: ctx.config.githubApi },
    execArgv: [],
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    // `fork` hands it on, though its type doesn't say so.
    ...{ windowsHide: true },
  });
  const worker: RunningWorker = { child, usedAt: Date.now(), connected: untilConnected(ctx, machineId, child) };
  workers(ctx).set(machineId, worker);
  child.once('exit', () => {
    // Another one may have taken its place already.
    if (workers(ctx).get(machineId) !== worker) return;
    workers(ctx).delete(machineId);
    runEngine(ctx).failOn(machineId, 'The agent’s worker on the server ended unexpectedly. Try again.');
  });
  // The worker has a home of its own, so it can't know where the app on this computer keeps its sign-in.
  const gateFolders = { own: [resolve(folderOf(ctx, agentId))], private: userPrivateFolders() };
  const order: HostedWorkerOrder = { serverUrl: ctx.listenUrl(), token: credential, machineId, gateFolders };
  child.send(order);
  return worker;
}

/** Into the file that git reads first, so that every other name goes before this one. */
function writeFallbackAuthor(home: string): void {
  const folder = join(home, '.config', 'git');
  if (existsSync(join(folder, 'config'))) return;
  mkdirSync(folder, { recursive: true });
  const { name, email } = FALLBACK_IDENTITY;
  writeFileSync(join(folder, 'config'), `[user]\n\tname = ${name}\n\temail = ${email}\n`);
}

async function untilConnected(ctx: ServerContext, machineId: string, child: ChildProcess): Promise<void> {
  const isGone = () => false;
  const ended = once(child, 'exit').then(isGone, isGone);
  if (await Promise.race([machineLink(ctx).connects(machineId, START_MS), ended])) return;
  child.kill();
  throw new Failure(500, 'The agent’s worker couldn’t be started on the server.');
}

/** Ends the agent's worker; its folder stays. */
export function restHosted(ctx: ServerContext, machineId: string): void {
  const worker = workers(ctx).get(machineId);
  // Whoever needs the agent from now on gets a new one.
  workers(ctx).delete(machineId);
  worker?.child.kill();
}

/** Removes agents with their machines and, once that is stored, their workers and folders. */
export function removeHosted(ctx: ServerContext, agents: { id: string; machine_id: string }[]): void {
  ctx.db
    .prepare('DELETE FROM machines WHERE id IN (SELECT value FROM json_each(?))')
    .run(JSON.stringify(agents.map(({ machine_id }) => machine_id)));
  afterCommit(ctx, () => {
    removeFolders(ctx, agents).catch((error) => console.error('[server] hosted agents', error));
  });
}

/** Ends the agent's worker and waits until it has: nothing writes in its folder afterwards. */
export async function endWorker(ctx: ServerContext, machineId: string): Promise<void> {
  const worker = workers(ctx).get(machineId);
  if (!worker) return;
  const left = once(worker.child, 'exit');
  worker.child.kill();
  await left;
}

async function removeFolders(ctx: ServerContext, agents: { id: string; machine_id: string }[]): Promise<void> {
  for (const { id, machine_id } of agents) {
    await endWorker(ctx, machine_id);
    // A tool that is still ending may write a last file.
    await rm(folderOf(ctx, id), { recursive: true, force: true, maxRetries: 5 });
  }
}
