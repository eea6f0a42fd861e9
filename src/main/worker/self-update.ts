import { dirname, join } from 'node:path';
import spawn from 'cross-spawn';
import { parseRecord, readText } from './events/json';
import { execCli } from './process';
import type { WorkerLogger } from './worker-logger';

const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY_MS = 6 * 3600_000;
/** Tells the program that hosts the worker to start it again. */
const RESTART_STATUS = 75;
const CHECK_TIMEOUT_MS = 8000;
const INSTALL_TIMEOUT_MS = 10 * 60_000;

/** The package manager that installed this program; it also knows which registry the person uses. */
const packageManager = () => process.env.NUVRA_NPM_BIN || 'npm';

/** Replaces this program by its newest version whenever no run is active; answers a function that stops that. */
export function startAutoUpdate(packageName: string, log: WorkerLogger, isIdle: () => boolean): () => void {
  let isUpdating = false;
  const check = async () => {
    if (isUpdating || !isIdle()) return;
    isUpdating = true;
    try {
      await update(packageName, log, isIdle);
    } catch (error) {
      log.warn(`Auto-update check failed: ${(error as Error).message}`);
    } finally {
      isUpdating = false;
    }
  };
  const timers = [setTimeout(check, FIRST_CHECK_MS), setInterval(check, CHECK_EVERY_MS)];
  for (const timer of timers) timer.unref();
  return () => timers.forEach(clearInterval);
}

async function update(packageName: string, log: WorkerLogger, isIdle: () => boolean): Promise<void> {
  const current = installedVersion(packageName, process.argv[1] ? dirname(process.argv[1]) : process.cwd());
  const latest = await publishedVersion(packageName);
  // A run may have begun during the check.
  if (!current || !latest || !isNewer(latest, current) || !isIdle()) return;
  log.info(`Updating Nuvra CLI ${current} → ${latest}…`);
  const { ok, output } = installLatest(packageName);
  if (!ok) {
    log.warn(`Auto-update failed; staying on ${current}.`);
    const lastLines = output.split(/\r?\n/).filter((line) => line.trim());
    if (lastLines.length > 0) log.detail(`  ${lastLines.slice(-3).join(' ')}`);
    return;
  }
  log.success(`Updated to ${latest}. Restarting the worker…`);
  setTimeout(() => process.exit(RESTART_STATUS), 500);
}

/** The version in the package's own package.json, at the folder or above it. */
export function installedVersion(packageName: string, from: string): string | null {
  let folder = from;
  for (let level = 0; level < 8; level++) {
    const { name, version } = parseRecord(readText(join(folder, 'package.json'))) ?? {};
    if (name === packageName && typeof version === 'string') return version;
    if (dirname(folder) === folder) break;
    folder = dirname(folder);
  }
  return null;
}

async function publishedVersion(packageName: string): Promise<string | null> {
  try {
    const args = ['view', `${packageName}@latest`, 'version'];
    return (await execCli(packageManager(), args, { timeout: CHECK_TIMEOUT_MS })).stdout.trim() || null;
  } catch {
    return null;
  }
}

/** Compares the first three numbers; what follows a hyphen does not count. */
export function isNewer(version: string, than: string): boolean {
  const [a, b] = [numbers(version), numbers(than)];
  for (const place of [0, 1, 2]) {
    const difference = (a[place] ?? 0) - (b[place] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return false;
}

function numbers(version: string): number[] {
  const [release = ''] = version.replace(/^v/i, '').split('-');
  return release.split('.').map((part) => Number.parseInt(part, 10) || 0);
}

/** Installs the newest version. Everything else waits meanwhile, so that no run starts on half a program. */
function installLatest(packageName: string): { ok: boolean; output: string } {
  const args = ['install', '-g', '--no-fund', '--no-audit', `${packageName}@latest`];
  const { status, error, stdout, stderr } = spawn.sync(packageManager(), args, {
    encoding: 'utf8',
    timeout: INSTALL_TIMEOUT_MS,
    windowsHide: true,
  });
  if (error) return { ok: false, output: error.message };
  return { ok: status === 0, output: `${stdout}${stderr}`.trim() };
}
