/*
 * Runs the tool detection against small shell scripts that pose as agent programs in a temporary
 * home folder. HOME and PATH point there during each test, so that lookup, login shell profiles
 * and shortened paths all work on that folder. Versions are remembered by tool path in module
 * state that outlives a test, and the new home folder for each test keeps those entries apart. The
 * last two groups check the machine's measurements and the version logic of the self-update, using
 * the same folder where they need files.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { AgentBackendKind } from '../../common/agent-tools';
import { detectAgentTools, displayPath, toolForRun, updateCommand } from './agent-tools';
import { collectMachineStats } from './machine-stats';
import { installedVersion, isNewer } from './self-update';

/**
 * Read once at load, before any test replaces them, so that each clean-up puts back the real
 * values.
 */
const { HOME, PATH } = process.env;
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tools-'));
  // The rest of the real PATH is left out, so tools installed in other folders of this machine
  // don't show up. The system folders stay because the scripts need a shell and its commands.
  Object.assign(process.env, { HOME: home, PATH: `${join(home, 'bin')}:/usr/bin:/bin` });
});

afterEach(() => {
  Object.assign(process.env, { HOME, PATH });
  rmSync(home, { recursive: true, force: true });
});

/**
 * Takes a path relative to the home folder. Without the execute permission the script couldn't be
 * run as a program. Writing the same path again changes the file's state, which is how tests play
 * an update.
 */
function program(path: string, script: string) {
  mkdirSync(join(home, dirname(path)), { recursive: true });
  writeFileSync(join(home, path), `#!/bin/sh\n${script}\n`);
  chmodSync(join(home, path), 0o755);
}

describe('detectAgentTools', () => {
  it('finds tools under either name, on PATH and in their own folders', async () => {
    // Of several lines the first that holds a version number is taken, here 2026.1.
    program('bin/agent', 'echo 2026.1; echo more');
    // Prints the environment it was given: the expected version 1.0 shows that tools run with
    // NO_COLOR set to 1 and FORCE_COLOR to 0.
    program('.claude/local/claude', 'echo "$NO_COLOR.$FORCE_COLOR"');
    // The exit code makes the call fail, so the printed 9 is discarded. The tool still counts as
    // installed, with "installed" in place of a version.
    program('bin/codex', 'echo 9; exit 3');
    expect(await detectAgentTools()).toEqual([
      { id: 'cursor', label: 'Cursor', installed: true, version: '2026.1', path: '~/bin/agent' },
      { id: 'claude', label: 'Claude Code', installed: true, version: '1.0', path: '~/.claude/local/claude' },
      { id: 'codex', label: 'Codex', installed: true, version: 'installed', path: '~/bin/codex' },
      { id: 'opencode', label: 'OpenCode', installed: false },
    ]);
  });

  it('reports the copy that runs: that of PATH, then of the login shell, then of the tools’ own folders', async () => {
    const copies = ['bin', 'new-node', '.local/bin'];
    // Each copy prints its own folder as its version. That holds no version number, so the first
    // line is reported as it is and tells which copy ran.
    for (const folder of copies) program(`${folder}/claude`, `echo ${folder}`);
    program('.profile', `PATH=${home}/new-node:/usr/bin:/bin`);
    for (const folder of copies) {
      const [, claude] = await detectAgentTools();
      expect(claude).toMatchObject({ version: folder, path: `~/${folder}/claude` });
      expect((await toolForRun('claude-code', false)).path).toBe(join(home, folder, 'claude'));
      // Removing the copy just found makes the next round fall through to the next source: PATH
      // first, then the folder from `.profile`, then `.local/bin`.
      rmSync(join(home, folder, 'claude'));
    }
  });

  it.runIf(process.platform === 'linux')('finds what only a terminal’s bash knows, as a tool of nvm', async () => {
    vi.stubEnv('SHELL', '/bin/bash');
    onTestFinished(() => void vi.unstubAllEnvs());
    program('.nvm/bin/claude', 'echo 2.1.358');
    program('.local/bin/claude', 'echo 2.0.76');
    // Only an interactive bash takes this branch, and a login bash reads `.bash_profile`, which
    // here doesn't load `.bashrc`. The older copy in `.local/bin` would win if the interactive
    // shell weren't asked.
    program('.bashrc', `case $- in *i*) PATH=${home}/.nvm/bin:$PATH ;; esac`);
    program('.bash_profile', 'export EDITOR=vi');
    expect((await detectAgentTools())[1]).toMatchObject({ version: '2.1.358', path: '~/.nvm/bin/claude' });
  });

  it('finds what only bash finds, by a quoted “~”, and what npm has installed beside the Node that runs this', async () => {
    program('own/claude', 'echo 2.1.358');
    // Quotes keep the shell from expanding "~" in the assignment, so PATH holds the character
    // itself. Bash still resolves it when it looks up a command, whereas a plain path lookup would
    // find no such folder.
    program('.profile', 'PATH="~/own:$PATH"');
    program('.nvm/v22/bin/codex', 'echo codex-cli 0.177.3');
    program('.nvm/v22/bin/node', '');
    // The whole descriptor is kept, so that the property can be put back exactly as it was after
    // the test.
    const execPath = Object.getOwnPropertyDescriptor(process, 'execPath')!;
    onTestFinished(() => void Object.defineProperty(process, 'execPath', execPath));
    Object.defineProperty(process, 'execPath', { ...execPath, value: join(home, '.nvm/v22/bin/node') });
    expect((await detectAgentTools()).map(({ path }) => path)).toEqual([
      undefined,
      '~/own/claude',
      '~/.nvm/v22/bin/codex',
      undefined,
    ]);
  });

  it('finds a tool for a run that was installed into a folder new to PATH since', async () => {
    // This first look finds nothing and happens before `.profile` exists, so the later success
    // depends on the login PATH being read again.
    expect((await detectAgentTools()).filter(({ installed }) => installed)).toEqual([]);
    program('fresh/codex', 'echo codex-cli 0.177.3');
    program('.profile', `PATH=$PATH:${home}/fresh`);
    // The failed lookup makes `toolForRun` read the login PATH a second time. The next detection
    // then finds the tool too.
    expect(await toolForRun('codex', true)).toMatchObject({ path: join(home, 'fresh/codex') });
    expect((await detectAgentTools())[2]).toMatchObject({ installed: true, version: 'codex-cli 0.177.3' });
  });

  it('asks a tool for its version once, until it is updated', async () => {
    const asked = join(home, 'asked');
    // Leaves one line in a file for each time it is run, which counts the questions.
    program('bin/claude', `echo asked >> '${asked}'; echo 2.1.300`);
    // The two calls overlap on purpose: the pending promise is what gets remembered, so the second
    // caller waits for the first one's answer instead of starting the tool again.
    const versions = async () =>
      (await Promise.all([detectAgentTools(), detectAgentTools()])).map(([, claude]) => claude?.version);
    expect([await versions(), await versions()].flat()).toEqual(Array(4).fill('2.1.300'));
    expect(readFileSync(asked, 'utf8')).toBe('asked\n');
    // The rewritten file has another state than the remembered one, so the tool is asked again
    // long before the hour is over.
    program('bin/claude', 'echo 2.1.3001');
    expect(await versions()).toEqual(['2.1.3001', '2.1.3001']);
  });

  it('refuses a version that can’t ask only where it must, until it is brought up to date', async () => {
    // The news line has no version number and is skipped. Version 0.140.0 may still run but can't
    // ask for approval, so only a run that must ask is refused.
    program('bin/codex', 'echo "An update is there"; echo codex-cli 0.140.0');
    const sentence = 'Codex 0.140 is too old to ask for approval. Run `codex update`';
    expect((await detectAgentTools())[2]).toMatchObject({ tooOld: 'to ask', update: 'codex update' });
    expect(await toolForRun('codex', false)).toMatchObject({ command: 'codex' });
    await expect(toolForRun('codex', true)).rejects.toThrow(sentence);
    // The refusal isn't final: the changed file leads to a new question, and 0.141.0 is accepted.
    program('bin/codex', 'echo codex-cli 0.141.0');
    expect(await toolForRun('codex', true)).toMatchObject({ command: 'codex' });
  });

  // Each row gives the path found, the file it resolves to and the command expected. The same
  // Homebrew path occurs with an npm package and with a cask, so only the file can decide, and the
  // index in the title tells the two rows apart. Where several patterns match, order matters: a
  // Cellar file with `node_modules` in it belongs to Homebrew, and Bun's goes to Bun before npm.
  it.each<[AgentBackendKind, path: string, file: string, command: string]>([
    [
      'codex',
      '~/.nvm/versions/node/v22/bin/codex',
      '~/.nvm/versions/node/v22/lib/node_modules/@openai/codex/bin/codex.js',
      'npm i -g @openai/codex',
    ],
    [
      'codex',
      '/opt/homebrew/bin/codex',
      '/opt/homebrew/lib/node_modules/@openai/codex/bin/codex.js',
      'npm i -g @openai/codex',
    ],
    ['codex', '/opt/homebrew/bin/codex', '/opt/homebrew/Caskroom/codex/0.140.0/codex', 'brew upgrade codex'],
    [
      'opencode',
      '/opt/homebrew/bin/opencode',
      '/opt/homebrew/Cellar/opencode/1.0.1/libexec/lib/node_modules/opencode-ai/bin/opencode',
      'brew upgrade opencode',
    ],
    ['opencode', '~/.opencode/bin/opencode', '~/.opencode/bin/opencode', 'opencode upgrade'],
    ['claude-code', '~/.local/bin/claude', '~/.local/share/claude/versions/2.0.76', 'claude update'],
    ['claude-code', '~/.volta/bin/claude', '~/.volta/bin/volta-shim', 'volta install @anthropic-ai/claude-code'],
    [
      'codex',
      '~/.bun/bin/codex',
      '~/.bun/install/global/node_modules/@openai/codex/bin/codex.js',
      'bun add -g @openai/codex',
    ],
    [
      'codex',
      'C:\\Users\\ann\\AppData\\Roaming\\npm\\codex.cmd',
      'C:\\Users\\ann\\AppData\\Roaming\\npm\\codex.cmd',
      'npm i -g @openai/codex',
    ],
  ])('brings %s at %s up to date by its own way (%#)', (kind, path, file, command) => {
    expect(updateCommand(kind, path, file)).toBe(command);
  });

  it('names what npm needs beside a Node of the system', () => {
    // The last argument says that the person may not write beside this file. Only npm on a path
    // that starts with a slash then gets `sudo`; the Windows path and Homebrew's copy keep their
    // plain commands.
    const file = '/usr/local/lib/node_modules/@openai/codex/bin/codex.js';
    expect(updateCommand('codex', '/usr/local/bin/codex', file, false)).toBe('sudo npm i -g @openai/codex');
    expect(updateCommand('codex', 'C:\\npm\\codex.cmd', 'C:\\npm\\codex.cmd', false)).toBe('npm i -g @openai/codex');
    expect(updateCommand('codex', '/opt/bin/codex', '/opt/Caskroom/codex/codex', false)).toBe('brew upgrade codex');
  });

  it('shortens paths of this home folder only', () => {
    // The third path merely begins with the same characters, so a separator must follow the home
    // folder before it is shortened.
    expect([home, `${home}/x`, `${home}s/x`].map(displayPath)).toEqual(['~', '~/x', `${home}s/x`]);
  });
});

describe('collectMachineStats', () => {
  it('measures the disk of a folder, and the rest without one', async () => {
    const { disk, ...rest } = await collectMachineStats(home);
    expect(disk).toMatchObject({ path: '~' });
    expect(disk!.freeBytes + disk!.usedBytes).toBe(disk!.totalBytes);
    expect(rest.cpuCount).toBeGreaterThan(0);
    // A folder that doesn't exist gives null for the disk and doesn't make the whole call fail.
    expect((await collectMachineStats(join(home, 'missing'))).disk).toBeNull();
  });
});

describe('self-update', () => {
  // Parts compare as numbers, so 1.2.10 comes after 1.2.9 although it sorts before it as text. A
  // leading "v" is accepted, absent parts count as zero, and a beta isn't newer than its own
  // release.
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
    // A package file with another name must be passed over on the way up, or 9.9.9 would be
    // reported.
    writeFileSync(join(home, 'app/dist/package.json'), '{"name":"other","version":"9.9.9"}');
    writeFileSync(join(home, 'app/package.json'), '{"name":"machine-worker","version":"1.4.0"}');
    expect(installedVersion('machine-worker', join(home, 'app/dist'))).toBe('1.4.0');
    // The search goes only upwards, so starting above `app` doesn't find the package inside it.
    expect(installedVersion('machine-worker', home)).toBeNull();
  });
});
