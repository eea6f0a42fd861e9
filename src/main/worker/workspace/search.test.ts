import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { gitHome, makeRepo, runGit, writeFiles } from '../testing/git-fixture';
import { pathsOf, searchScore, searchWorkspaceFiles } from './search';

const home = gitHome();

describe('searchScore', () => {
  it.each([
    ['docs/README.md', 'readme.md', 1000],
    ['README.md', 'readme', 800],
    ['docs/old-readme.txt', 'readme', 600],
    ['readme-old/notes.txt', 'readme', 400],
    ['readme-old/', 'readme', 400],
    // r and e follow their start or each other; the others stand alone.
    ['r-e-a-d', 'read', 200 + 3 + 1 + 1 + 1],
    ['src/read.ts', 'srd', 200 + 3 + 3 + 1],
    ['src', 'crs', null],
  ])('%s for "%s" is %s', (path, query, score) => {
    expect(searchScore(path, query)).toBe(score);
  });
});

describe('pathsOf', () => {
  it('names folders, leaves out what is built or installed, and counts only files', () => {
    expect(pathsOf('src/a/b.ts\0src/a/b.ts\0node_modules/x/y.js\0src/dist/z.js\0nested/\0half-a-na')).toEqual([
      'src/',
      'src/a/',
      'src/a/b.ts',
      'nested/',
    ]);
    const files = Array.from({ length: 50_010 }, (_, at) => `d${at}/f\0`).join('');
    expect(pathsOf(files).filter((path) => !path.endsWith('/'))).toHaveLength(50_000);
  });
});

describe('searchWorkspaceFiles', () => {
  it('finds tracked and new files of the folder, and notices what changed since', async () => {
    const repo = makeRepo(join(home.path, 'search'), {
      '.gitignore': 'ignored.md',
      'app/設計書.md': '',
      'app/design/plan.md': '',
      'design.md': '',
    });
    writeFiles(repo, { 'app/design-new.md': '', 'app/ignored.md': '' });
    const find = async (repoPath: string, query: string) => (await searchWorkspaceFiles({ repoPath, query })).matches;

    expect(await find(repo, ' DESIGN ')).toEqual([
      { path: 'app/design-new.md', type: 'file' },
      { path: 'design.md', type: 'file' },
      { path: 'app/design', type: 'dir' },
      { path: 'app/design/plan.md', type: 'file' },
    ]);
    const app = join(repo, 'app');
    expect(await find(app, '設計')).toEqual([{ path: '設計書.md', type: 'file' }]);
    expect(await find(app, 'ignored')).toEqual([]);
    expect(await find(app, ' ')).toEqual([]);

    rmSync(join(app, 'design-new.md'));
    writeFiles(app, { 'design-newer.md': '' });
    await expect.poll(() => find(app, 'design-new')).toEqual([{ path: 'design-newer.md', type: 'file' }]);
  });

  it('finds a submodule as a folder and nothing outside a repository', async () => {
    const part = makeRepo(join(home.path, 'part'), { a: '' });
    const repo = makeRepo(join(home.path, 'whole'), { b: '' });
    runGit(repo, 'submodule', '--quiet', 'add', part, 'vendor/part');
    expect((await searchWorkspaceFiles({ repoPath: repo, query: 'part' })).matches).toEqual([
      { path: 'vendor/part', type: 'dir' },
    ]);
    expect(await searchWorkspaceFiles({ repoPath: home.path, query: 'part' })).toEqual({ matches: [] });
  });
});
