import { existsSync, mkdirSync, mkdtempSync, statSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../test/remove-folder';
import { createRunFolder, LOOK_EVERY_MS, removeOrphanedRunFolders } from './run-folders';

const HOUR_MS = 3600_000;

beforeEach(() => {
  const place = mkdtempSync(join(tmpdir(), 'nuvra-shared-'));
  vi.stubEnv('TMPDIR', place);
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    removeFolder(place);
  });
});

/** As if nobody had touched it since. */
function age(path: string, hours: number): void {
  const then = new Date(Date.now() - hours * HOUR_MS);
  utimesSync(path, then, then);
}
const hoursOld = (path: string) => Math.round((Date.now() - statSync(path).mtimeMs) / HOUR_MS);

test('a live run keeps its folder, also when another worker starts right after their computer has slept', async () => {
  const folder = createRunFolder();
  // Of the same time of touch it would be one night, seen twice.
  for (const hours of [10, 11]) {
    age(folder, hours);
    await removeOrphanedRunFolders();
    vi.advanceTimersByTime(LOOK_EVERY_MS);
    await expect.poll(() => hoursOld(folder)).toBe(0);
  }
});

test.each([
  ['a killed worker', 'nuvra-run-live-a', 2, 4],
  // Its process may run in another container.
  ['an older version', 'nuvra-run-4999999-a', 7 * 24, 9 * 24],
  ['the oldest versions', 'nuvra-run-a', 7 * 24, 9 * 24],
])('the folder of %s goes once nobody has touched it for long', async (_, name, live, orphaned) => {
  const folder = join(tmpdir(), name);
  mkdirSync(folder);
  for (const [hours, stays] of [
    [live, true],
    [orphaned, false],
  ] as const) {
    age(folder, hours);
    await removeOrphanedRunFolders();
    expect(existsSync(folder)).toBe(true);
    await removeOrphanedRunFolders();
    expect(existsSync(folder)).toBe(stays);
  }
});
