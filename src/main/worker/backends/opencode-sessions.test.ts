import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../../test/stand-in-home';
import { createOpencodeStandaloneProbe, opencodeRunHelp, opencodeSessionInDirectory } from './opencode-sessions';

let home: StandInHome;
beforeEach(() => {
  home = createStandInHome();
});
afterEach(() => home.remove());

describe('whether a session belongs to the folder', () => {
  const list = (...sessions: unknown[]) => `echo '${JSON.stringify(sessions)}'`;
  it.each<[string, (folder: string) => string, boolean]>([
    ['listed', () => list({ id: 'other' }, { id: 'mine' }), true],
    ['listed for this folder', (folder) => list({ id: 'mine', directory: `${folder}/bin/..` }), true],
    ['listed for another folder', (folder) => list({ id: 'mine', directory: `${folder}/bin` }), false],
    ['listed for a folder that is gone', (folder) => list({ id: 'mine', directory: `${folder}/gone` }), false],
    ['not listed', () => list({ id: 'other' }, null), false],
    ['no list', () => 'echo Oops', true],
    ['a failure', () => 'exit 1', true],
  ])('%s', async (_, script, answer) => {
    home.program('opencode', script(home.path));
    expect(await opencodeSessionInDirectory(home.path, 'mine', process.env)).toBe(answer);
  });

  it('keeps the session where OpenCode is missing', async () => {
    expect(await opencodeSessionInDirectory(home.path, 'mine', { PATH: home.path })).toBe(true);
  });
});

it('looks for the standalone mode in the help, whatever its exit code', async () => {
  const program = join(home.path, 'bin', 'opencode');
  writeFileSync(program, `#!/bin/sh\n[ "$*" = 'run --help' ] && echo '  --standalone  run alone' >&2\nexit 1\n`);
  chmodSync(program, 0o755);
  const readHelp = vi.fn(opencodeRunHelp);
  const probe = createOpencodeStandaloneProbe(readHelp);
  expect(await Promise.all([probe(), probe()])).toEqual([true, true]);
  expect(await probe()).toBe(true);
  expect(readHelp).toHaveBeenCalledTimes(1);
});

it.each([
  ['--standalones', false],
  ['x--standalone', false],
  ['run [--standalone]', false],
  ['-x --standalone=true', true],
])('reads the help %j', async (help, answer) => {
  expect(await createOpencodeStandaloneProbe(async () => help)()).toBe(answer);
});

it('remembers a failed look too, for ten minutes', async () => {
  vi.useFakeTimers();
  const readHelp = vi.fn().mockRejectedValueOnce(new Error('timed out')).mockResolvedValue(' --standalone');
  const probe = createOpencodeStandaloneProbe(readHelp);
  expect(await probe()).toBe(false);
  vi.advanceTimersByTime(9 * 60_000);
  expect(await probe()).toBe(false);
  vi.advanceTimersByTime(2 * 60_000);
  expect(await probe()).toBe(true);
  vi.useRealTimers();
});
