import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { detectAgentTools, displayPath } from './agent-tools';
import { collectMachineStats } from './machine-stats';
import { installedVersion, isNewer } from './self-update';

const { HOME, PATH } = process.env;
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tools-'));
  Object.assign(process.env, { HOME: home, PATH: `${join(home, 'bin')}:/usr/bin:/bin` });
});

afterEach(() => {
  Object.assign(process.env, { HOME, PATH });
  rmSync(home, { recursive: true, force: true });
});

function program(path: string, script: string) {
  mkdirSync(join(home, dirname(path)), { recursive: true });
  writeFileSync(join(home, path), `#!/bin/sh\n${script}\n`);
  chmodSync(join(home, path), 0o755);
}

describe('detectAgentTools', () => {
  it('finds tools under either name, on PATH and in their own folders', async () => {
    program('bin/agent', 'echo 2026.1; echo more');
    program('.claude/local/claude', 'echo "$NO_COLOR.$FORCE_COLOR"');
    program('bin/codex', 'echo 9; exit 3');
    expect(await detectAgentTools()).toEqual([
      { id: 'cursor', label: 'Cursor', installed: true, version: '2026.1', path: '~/bin/agent' },
      { id: 'claude', label: 'Claude Code', installed: true, version: '1.0', path: '~/.claude/local/claude' },
      { id: 'codex', label: 'Codex', installed: true, version: 'installed', path: '~/bin/codex' },
      { id: 'opencode', label: 'OpenCode', installed: false },
    ]);
  });

  it('shortens paths of this home folder only', () => {
    expect([home, `${home}/x`, `${home}s/x`].map(displayPath)).toEqual(['~', '~/x', `${home}s/x`]);
  });
});

describe('collectMachineStats', () => {
  it('measures the disk of a folder, and the rest without one', async () => {
    const { disk, ...rest } = await collectMachineStats(home);
    expect(disk).toMatchObject({ path: '~' });
    expect(disk!.freeBytes + disk!.usedBytes).toBe(disk!.totalBytes);
    expect(rest.cpuCount).toBeGreaterThan(0);
    expect((await collectMachineStats(join(home, 'missing'))).disk).toBeNull();
  });
});

describe('self-update', () => {
  it.each([
    ['v1.2.10', '1.2.9', true],
    ['1.3.0-beta.1', '1.3.0', false],
    ['1.3', '1.3.0', false],
    ['2', '1.9.9', true],
    ['1.2.9', '1.2.10', false],
  ])('%s after %s: %s', (version, than, newer) => {
    expect(isNewer(version, than)).toBe(newer);
  });

  it("reads the installed version from the package's own folder", () => {
    mkdirSync(join(home, 'app/dist'), { recursive: true });
    writeFileSync(join(home, 'app/dist/package.json'), '{"name":"other","version":"9.9.9"}');
    writeFileSync(join(home, 'app/package.json'), '{"name":"machine-worker","version":"1.4.0"}');
    expect(installedVersion('machine-worker', join(home, 'app/dist'))).toBe('1.4.0');
    expect(installedVersion('machine-worker', home)).toBeNull();
  });
});
