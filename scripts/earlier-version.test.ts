import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { userDataFolder } from '../src/main/worker/config-dir';
import { lockInstance } from '../src/platform/instance-lock';
import { removeFolder } from '../test/remove-folder';
import { isAppRunning } from './earlier-version.mjs';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'nuvra-running-'));
  vi.stubEnv('XDG_CONFIG_HOME', home);
  vi.stubEnv('NUVRA_USER_DATA', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  removeFolder(home);
});

test.each(['', 'x'.repeat(100)])(
  'a running app is found, also where its folder has a long name (“%s”)',
  async (name) => {
    vi.stubEnv('XDG_CONFIG_HOME', join(home, name));
    vi.stubEnv('TMPDIR', home);
    expect(await isAppRunning()).toBe(false);
    const lock = await lockInstance(userDataFolder(process.env), [], () => {});
    expect(await isAppRunning()).toBe(true);
    lock!.release();
    expect(await isAppRunning()).toBe(false);
  },
);
