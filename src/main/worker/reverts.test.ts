import { execFileSync } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { watchAddedFiles } from './added-files';
import { getFileDiff, revertFiles } from './reverts';

const { HOME } = process.env;
let base: string;
let repo: string;

const git = (...args: string[]) => execFileSync('git', args, { cwd: repo, encoding: 'utf8' });
const read = (path: string) => readFileSync(join(repo, path), 'utf8');
const write = (path: string, text: string) => {
  mkdirSync(join(repo, path, '..'), { recursive: true });
  writeFileSync(join(repo, path), text);
};

/** Has an agent write files, in a run of its own. */
async function agentWrites(files: Record<string, string>) {
  const noteWritten = watchAddedFiles(repo);
  await noteWritten('missing');
  for (const [path, text] of Object.entries(files)) {
    write(path, text);
    await noteWritten(join(repo, path));
  }
}

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'reverts-'));
  process.env.HOME = base;
  repo = join(base, 'repo');
  mkdirSync(repo);
  git('init', '-q');
  git('config', 'user.name', 'Owner');
  git('config', 'user.email', 'owner@example.com');
  write('.gitignore', '.env\n');
  write('a.txt', 'one\n');
  write('src/b.txt', 'two\n');
  write('odd[1] *.txt', 'odd\n');
  git('add', '.');
  git('commit', '-qm', 'first');
  write('.env', 'KEY=mine\n');
  mkdirSync(join(base, 'outside'));
  writeFileSync(join(base, 'outside/kept'), 'kept');
});

afterEach(() => {
  process.env.HOME = HOME;
  rmSync(base, { recursive: true, force: true });
});

describe('revertFiles', () => {
  it('keeps a new binary file that a person has changed since', async () => {
    await agentWrites({ 'logo.bin': '\0first' });
    const shown = await getFileDiff(repo, 'logo.bin');
    write('logo.bin', '\0mine');
    expect((await revertFiles(repo, ['logo.bin'], shown)).reverted).toEqual([]);
    expect(read('logo.bin')).toBe('\0mine');
  });

  it.each(['new', 'staged'])('deletes a %s binary file that is as the agent left it', async (state) => {
    await agentWrites({ 'logo.bin': '\0first' });
    const shown = await getFileDiff(repo, 'logo.bin');
    if (state === 'staged') git('add', 'logo.bin');
    expect(await revertFiles(repo, ['logo.bin'], shown)).toEqual({ reverted: ['logo.bin'], errors: [] });
    expect(git('status', '--porcelain')).toBe('');
  });

  it('keeps a huge new file, whose end its diff doesn’t show', async () => {
    const start = 'x'.repeat(25 * 1024 * 1024);
    await agentWrites({ 'dump.txt': start });
    const shown = await getFileDiff(repo, 'dump.txt');
    write('dump.txt', `${start}mine`);
    expect((await revertFiles(repo, ['dump.txt'], shown)).reverted).toEqual([]);
  });

  it('puts committed files back, staged, moved or deleted ones too', async () => {
    write('a.txt', 'changed\n');
    git('add', 'a.txt');
    write('odd[1] *.txt', 'changed\n');
    git('rm', '-q', 'src/b.txt');
    expect(await revertFiles(repo, [join(repo, 'a.txt'), ' src/b.txt ', 'odd[1] *.txt'])).toEqual({
      reverted: ['a.txt', 'src/b.txt', 'odd[1] *.txt'],
      errors: [],
    });
    expect([read('a.txt'), read('src/b.txt'), read('odd[1] *.txt')]).toEqual(['one\n', 'two\n', 'odd\n']);
    expect(git('status', '--porcelain')).toBe('');
  });

  it('deletes what agents added, staged or not', async () => {
    await agentWrites({ 'new.txt': 'new', 'staged.txt': 'new', 'folder/deep/new.txt': 'new' });
    await agentWrites({ 'new.txt': 'changed by the next run' });
    git('add', 'staged.txt');
    const paths = ['new.txt', 'staged.txt', 'folder/deep/new.txt', 'never-there'];
    expect(await revertFiles(repo, paths)).toEqual({ reverted: paths, errors: [] });
    expect(git('status', '--porcelain')).toBe('');
    // From now on the name is anybody's.
    write('new.txt', 'mine');
    expect((await revertFiles(repo, ['new.txt'])).reverted).toEqual([]);
    expect(read('new.txt')).toBe('mine');
  });

  it('keeps what a person had there before an agent edited it', async () => {
    write('notes.txt', 'mine');
    write('staged.txt', 'mine');
    write('deleted.txt', 'mine');
    git('add', 'staged.txt', 'deleted.txt');
    const edited = { 'notes.txt': 'mine and more', 'staged.txt': 'mine and more', '.env': 'KEY=mine\nOTHER=1\n' };
    await agentWrites(edited);
    rmSync(join(repo, 'deleted.txt'));
    expect(await revertFiles(repo, [...Object.keys(edited), 'deleted.txt'])).toEqual({
      reverted: ['deleted.txt'],
      errors: Object.keys(edited).map((path) => `Failed to revert ${path}: no commit holds an earlier version of it`),
    });
    for (const [path, text] of Object.entries(edited)) expect(read(path)).toBe(text);
    expect(read('deleted.txt')).toBe('mine');
  });

  it('leaves what it must not touch and says so where it lies in the folder', async () => {
    symlinkSync(join(base, 'outside'), join(repo, 'link'));
    write('nested/file', 'x');
    execFileSync('git', ['init', '-q'], { cwd: join(repo, 'nested') });
    const { reverted, errors } = await revertFiles(repo, [
      '',
      '.',
      '..',
      repo,
      '../outside/kept',
      'link/kept',
      '.git',
      '.GIT/config',
      '.env',
      'nested',
      'a.txt',
    ]);
    expect(reverted).toEqual(['a.txt']);
    expect(errors).toEqual([
      "Failed to revert .git: it belongs to git's own records",
      "Failed to revert .GIT/config: it belongs to git's own records",
      'Failed to revert .env: no commit holds an earlier version of it',
      'Failed to revert nested: no commit holds an earlier version of it',
    ]);
    expect(read('.env')).toBe('KEY=mine\n');
    expect(existsSync(join(base, 'outside/kept'))).toBe(true);
    expect(existsSync(join(repo, 'nested/file'))).toBe(true);
  });

  it('takes a new link and not its target', async () => {
    const noteWritten = watchAddedFiles(repo);
    await noteWritten('link');
    symlinkSync(join(base, 'outside'), join(repo, 'link'));
    await noteWritten('link');
    expect((await revertFiles(repo, ['link'])).reverted).toEqual(['link']);
    expect(() => lstatSync(join(repo, 'link'))).toThrow();
    expect(existsSync(join(base, 'outside/kept'))).toBe(true);
  });

  it('touches a file only while its diff is the one that was shown', async () => {
    const files = { 'a.txt': 'changed\n', 'src/b.txt': 'changed\n', 'new.txt': 'new\n', 'staged.txt': 'new\n' };
    await agentWrites(files);
    const shown = await Promise.all(Object.keys(files).map((path) => getFileDiff(repo, path)));
    write('a.txt', 'changed\nand mine\n');
    git('commit', '-qm', 'second', 'src/b.txt');
    write('new.txt', 'new\nand mine\n');
    git('add', 'staged.txt');
    const errors: string[] = [];
    for (const [at, path] of Object.keys(files).entries())
      errors.push(...(await revertFiles(repo, [path], shown[at])).errors);
    expect(errors).toEqual(Array(3).fill(expect.stringContaining('changed or committed since')));
    expect(['a.txt', 'src/b.txt', 'new.txt'].map(read)).toEqual([
      'changed\nand mine\n',
      'changed\n',
      'new\nand mine\n',
    ]);
    expect(existsSync(join(repo, 'staged.txt'))).toBe(false);
  });

  it('deletes nothing where there is no repository', async () => {
    const { reverted, errors } = await revertFiles(join(base, 'outside'), ['kept']);
    expect(reverted).toEqual([]);
    expect(errors).toEqual([expect.stringMatching(/^Failed to revert kept: not a git repository/)]);
    expect(existsSync(join(base, 'outside/kept'))).toBe(true);
  });
});

describe('getFileDiff', () => {
  it('shows edits, new, deleted and staged files', async () => {
    git('config', 'diff.noprefix', 'true');
    write('a.txt', 'changed\n');
    write('new.txt', 'new\n');
    rmSync(join(repo, 'src/b.txt'));
    expect(await getFileDiff(repo, join(repo, 'a.txt'))).toMatch(
      /^diff --git a\/a.txt b\/a.txt[\s\S]*-one\n\+changed$/,
    );
    expect(await getFileDiff(repo, 'new.txt')).toMatch(/--- \/dev\/null\n\+\+\+ b\/new.txt\n@@ -0,0 \+1 @@\n\+new$/);
    expect(await getFileDiff(repo, 'src/b.txt')).toContain('-two');
    for (const path of ['', '../outside/kept', repo, 'missing']) expect(await getFileDiff(repo, path)).toBe('');
  });

  it('shows a staged file before the first commit', async () => {
    git('update-ref', '-d', 'HEAD');
    expect(await getFileDiff(repo, 'a.txt')).toContain('+one');
    await agentWrites({ 'new.txt': 'new' });
    git('add', '.');
    expect((await revertFiles(repo, ['new.txt'])).reverted).toEqual(['new.txt']);
    expect(git('status', '--porcelain')).not.toContain('new.txt');
  });
});

it('says that the folder is gone, not that git is', async () => {
  const { errors } = await revertFiles(join(base, 'gone'), ['a.txt']);
  expect(errors).toEqual(['Failed to revert a.txt: Repository folder not found']);
});
