import { closeSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { credentialFile, readCredential, requireCredential } from './credential';
import { launchd } from './launchd';
import type { ServiceManager } from './service-manager';
import { startCommand } from './start';
import { systemd } from './systemd';
import { runningWorker } from './worker-lock';
import { lastLogLines, logFile, openLog } from './worker-log';

const START_TIMEOUT_MS = 20_000;
const STOP_TIMEOUT_MS = 6000;

const serviceManager = (): ServiceManager => (process.platform === 'darwin' ? launchd() : systemd());

/** A service manager returns before the worker is up, and launchd also before it has ended. */
async function workerBecomes(state: 'running' | 'stopped', timeoutMs: number): Promise<boolean> {
  const deadline = Date.now() + timeoutMs;
  while (((await runningWorker()) ? 'running' : 'stopped') !== state) {
    if (Date.now() > deadline) return false;
    await delay(100);
  }
  return true;
}

/** Ends the service's worker. A manager refuses to stop what it doesn't run, which is as good. */
async function stop(manager: ServiceManager): Promise<void> {
  await manager.disable().catch(() => {});
  await workerBecomes('stopped', STOP_TIMEOUT_MS);
}

/** Installing again restarts the worker, with this program, this PATH and these certificates. */
export async function installService(): Promise<void> {
  requireCredential();
  const manager = serviceManager();
  await manager.check();
  if (existsSync(manager.file)) await stop(manager);
  const pid = await runningWorker();
  if (pid) throw new Error(`A worker that was started by hand is running. End it first: kill ${pid}`);

  closeSync(openLog());
  const { PATH = '', NODE_EXTRA_CA_CERTS: certificates } = process.env;
  const env = { PATH, ...(certificates && { NODE_EXTRA_CA_CERTS: resolve(certificates) }) };
  const spec = { command: startCommand(), env, logFile: logFile(), credentialFile: credentialFile() };
  mkdirSync(dirname(manager.file), { recursive: true });
  writeFileSync(manager.file, manager.describe(spec));
  await manager.enable();
  if (!(await workerBecomes('running', START_TIMEOUT_MS))) {
    throw new Error(`The service is installed, but its worker didn't start.\n${lastLogLines(5)}`);
  }
  console.log(`Installed the service: ${manager.file}`);
}

export async function uninstallService(): Promise<void> {
  const manager = serviceManager();
  if (!existsSync(manager.file)) return console.log('No service is installed.');
  await stop(manager);
  rmSync(manager.file);
  const pid = await runningWorker();
  if (pid) throw new Error(`The service is removed, but a worker is still running. End it with: kill ${pid}`);
  console.log('Removed the service. The machine stays listed in Nuvra, offline, until it is revoked there.');
}

export async function showServiceStatus(): Promise<void> {
  const pid = await runningWorker();
  console.log(`Service: ${existsSync(serviceManager().file) ? 'installed' : 'not installed'}`);
  console.log(`Worker:  ${pid ? `running (process ${pid})` : 'not running'}`);
  console.log(`Server:  ${readCredential()?.server ?? 'not connected'}`);
  if (!pid) process.exitCode = 3;
}
