import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../../test/stand-in-home';
import { createRunOptionsProbe, opencodeRunHelp, opencodeSessionInDirectory } from './opencode-sessions';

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

const tool = () => ({ kind: 'opencode' as const, command: 'opencode', path: join(home.path, 'bin', 'opencode') });
const hasStandalone = async (probe: ReturnType<typeof createRunOptionsProbe>) =>
  (await probe(tool())).has('--standalone');

it('looks for the options in the help, whatever its exit code', async () => {
  const program = (version: string, help: string) =>
    writeFileSync(
      tool().path,
      `#!/bin/sh\n[ "$*" = 'run --help' ] || exec echo ${version}\necho '${help}' >&2\nexit 1\n`,
      { mode: 0o755 },
    );
  program('1.0.185', '  --format  as JSON');
  const readHelp = vi.fn(opencodeRunHelp);
  const probe = createRunOptionsProbe(readHelp);
  expect(await Promise.all([hasStandalone(probe), hasStandalone(probe)])).toEqual([false, false]);
  expect(readHelp).toHaveBeenCalledTimes(1);
  // Brought up to date while Nuvra runs.
  program('1.19.5', '  --standalone  run alone');
  expect(await hasStandalone(probe)).toBe(true);
  expect(await hasStandalone(probe)).toBe(true);
  expect(readHelp).toHaveBeenCalledTimes(2);
});

it.each([
  ['--standalones', false],
  ['x--standalone', false],
  ['run [--standalone]', false],
  ['-x --standalone=true', true],
])('reads the help %j', async (help, answer) => {
  expect(await hasStandalone(createRunOptionsProbe(async () => help))).toBe(answer);
});

it('remembers a failed look too, for ten minutes', async () => {
  home.program('opencode', '');
  vi.useFakeTimers({ toFake: ['Date'] });
  const readHelp = vi.fn().mockRejectedValueOnce(new Error('timed out')).mockResolvedValue(' --standalone');
  const probe = createRunOptionsProbe(readHelp);
  expect(await hasStandalone(probe)).toBe(false);
  vi.advanceTimersByTime(9 * 60_000);
  expect(await hasStandalone(probe)).toBe(false);
  vi.advanceTimersByTime(2 * 60_000);
  expect(await hasStandalone(probe)).toBe(true);
  vi.useRealTimers();
});
