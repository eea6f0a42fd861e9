/*
 * Builds real git repositories on disk for tests. `gitHome` registers hooks, so it is called while
 * a suite is being defined; the other helpers then start the `git` program with the stubbed
 * environment and throw when it fails. A repository from `makeRepo` can be handed to `makeRemote`,
 * which puts a bare clone where the home's settings redirect GitHub addresses.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, vi } from 'vitest';
import { removeFolder } from '../../../../test/remove-folder';

/** For tests: a folder that is the HOME of everything run below, with git settings of its own. */
export function gitHome(): { readonly path: string } {
  // Empty until `beforeAll` has run: keep the object and read `path` inside hooks or tests.
  const home = { path: '' };
  beforeAll(() => {
    home.path = realpathSync(mkdtempSync(join(tmpdir(), 'nuvra-git-')));
    // Inherited variables such as GIT_DIR, set when tests run from a git hook, would send commands
    // to another repository.
    for (const name of Object.keys(process.env))
      if (name.startsWith('GIT_') && name !== 'GIT_CONFIG_SYSTEM') vi.stubEnv(name, undefined);
    vi.stubEnv('HOME', home.path);
    writeFiles(home.path, {
      '.gitconfig': `[user]
	name = Owner
	email = owner@example.com
[init]
	defaultBranch = main
[protocol "file"]
	allow = always
[url "file://${home.path}/remotes/"]
	insteadOf = https://github.com/
`,
    });
  });
  afterAll(() => {
    vi.unstubAllEnvs();
    removeFolder(home.path);
  });
  return home;
}

export function runGit(folder: string, ...args: string[]): string {
  // Git gets no input to wait for, and what it prints as an error ends up in the thrown one. Only
  // the end is trimmed, since leading spaces carry meaning in output such as that of `status
  // --short`.
  return execFileSync('git', args, { cwd: folder, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trimEnd();
}

export function writeFiles(folder: string, files: Record<string, string | Buffer>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}

export const read = (folder: string, path: string) => readFileSync(join(folder, path), 'utf8');

export function commitFiles(folder: string, message: string, files: Record<string, string | Buffer>): void {
  writeFiles(folder, files);
  runGit(folder, 'add', '-A');
  runGit(folder, '-c', 'user.name=Owner', '-c', 'user.email=owner@example.com', 'commit', '-q', '-m', message);
}

/** A repository with one commit. */
export function makeRepo(folder: string, files: Record<string, string | Buffer>): string {
  mkdirSync(folder, { recursive: true });
  runGit(folder, 'init', '-q');
  commitFiles(folder, 'Start', files);
  return folder;
}

/** A bare repository that git reaches as https://github.com/{name}. */
export function makeRemote(home: string, name: string, from: string): void {
  // The clone is a snapshot: later commits in `from` don't reach it by themselves.
  runGit(home, 'clone', '-q', '--bare', from, join(home, 'remotes', `${name}.git`));
}
