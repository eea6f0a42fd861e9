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
import { getFileDiff, revertFiles } from './reverts';

let base: string;
let repo: string;

const git = (...args: string[]) => execFileSync('git', args, { cwd: repo, encoding: 'utf8' });
const read = (path: string) => readFileSync(join(repo, path), 'utf8');
const write = (path: string, text: string) => {
  mkdirSync(join(repo, path, '..'), { recursive: true });
  writeFileSync(join(repo, path), text);
};

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), 'reverts-'));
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

afterEach(() => rmSync(base, { recursive: true, force: true }));

describe('revertFiles', () => {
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

  it('deletes new files and folders, staged or not', async () => {
    write('new.txt', 'new');
    write('staged.txt', 'new');
    write('folder/deep/new.txt', 'new');
    git('add', 'staged.txt');
    const { reverted, errors } = await revertFiles(repo, ['new.txt', 'staged.txt', 'folder', 'never-there']);
    expect([reverted, errors]).toEqual([['new.txt', 'staged.txt', 'folder', 'never-there'], []]);
    expect(git('status', '--porcelain')).toBe('');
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
      'Failed to revert .env: git holds no earlier version of it',
      'Failed to revert nested: git holds no earlier version of it',
    ]);
    expect(read('.env')).toBe('KEY=mine\n');
    expect(existsSync(join(base, 'outside/kept'))).toBe(true);
    expect(existsSync(join(repo, 'nested/file'))).toBe(true);
  });

  it('takes a new link and not its target', async () => {
    symlinkSync(join(base, 'outside'), join(repo, 'link'));
    expect((await revertFiles(repo, ['link'])).reverted).toEqual(['link']);
    expect(() => lstatSync(join(repo, 'link'))).toThrow();
    expect(existsSync(join(base, 'outside/kept'))).toBe(true);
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
    expect((await revertFiles(repo, ['a.txt'])).reverted).toEqual(['a.txt']);
    expect(existsSync(join(repo, 'a.txt'))).toBe(false);
  });
});
