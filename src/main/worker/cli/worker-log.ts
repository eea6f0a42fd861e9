/** Where the output of a worker in the background goes, whether the service or `start --daemon` started it. */
import { existsSync, openSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getConfigDir } from '../config-dir';

const MAX_BYTES = 5 * 1024 * 1024;

export const logFile = () => join(getConfigDir(), 'worker.log');

/** Opens the log for appending; a new one is private. */
export const openLog = () => openSync(logFile(), 'a', 0o600);

export const lastLogLines = (count: number): string =>
  existsSync(logFile()) ? readFileSync(logFile(), 'utf8').trimEnd().split('\n').slice(-count).join('\n') : '';

/** In place, since the worker's output stays attached to this very file. */
export function trimLog(): void {
  const size = statSync(logFile(), { throwIfNoEntry: false })?.size ?? 0;
  if (size > MAX_BYTES) writeFileSync(logFile(), `${lastLogLines(1000)}\n`);
}
