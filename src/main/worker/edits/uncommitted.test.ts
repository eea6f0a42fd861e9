import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { commitFiles, gitHome, makeRepo, runGit, writeFiles } from '../testing/git-fixture';
import { copyUncommitted } from './uncommitted';

const home = gitHome();

/** What the files held; "unknown" where nobody can tell. */
async function textsAtStart(folder: string, change: () => void, paths: string[]) {
  const fileOf = copyUncommitted(folder);
  // Copied before anything else happens.
  await fileOf(join(folder, 'a.txt'));
  change();
  const files = await Promise.all(paths.map((path) => fileOf(join(folder, path))));
  return files.map((file) => (file ? (file.bytes?.toString('latin1') ?? null) : 'unknown'));
}

test('what files held when a run began: committed, changed, new, ignored or not there', async () => {
  const folder = makeRepo(join(home.path, 'repo'), {
    'a.txt': 'a\n',
    'sub/b.txt': 'caf\xe9\n',
    '.gitignore': '.env\nout/\n',
  });
  writeFiles(folder, { 'a.txt': 'mine\n', '.env': 'KEY=1\n', 'new.txt': 'new\n', 'out/built': 'x' });
  const overwrite = () => {
    writeFiles(folder, { 'a.txt': '', 'sub/b.txt': '', '.env': '', 'new.txt': '', 'made.txt': '', 'out/built': '' });
  };
  const paths = ['a.txt', 'sub/b.txt', '.env', 'new.txt', 'made.txt', 'out/built', '../outside'];
  expect(await textsAtStart(folder, overwrite, paths)).toEqual([
    'mine\n',
    Buffer.from('caf\xe9\n').toString('latin1'),
    'KEY=1\n',
    'new\n',
    null,
    'unknown',
    'unknown',
  ]);
  // Whoever takes a failure for a missing file deletes it later.
  expect(await textsAtStart(folder, () => rmSync(join(folder, '.git'), { recursive: true }), ['.gitignore'])).toEqual([
    'unknown',
  ]);
});

test('a folder of a repository with the line ends of Windows, and a folder without git', async () => {
  const folder = makeRepo(join(home.path, 'windows'), { '.gitattributes': '*.txt text eol=crlf\n' });
  commitFiles(folder, 'Text', { 'sub/a.txt': 'a\r\n' });
  expect(runGit(folder, 'show', 'HEAD:sub/a.txt')).toBe('a');
  expect(await textsAtStart(join(folder, 'sub'), () => {}, ['a.txt'])).toEqual(['a\r\n']);

  const plain = join(home.path, 'plain');
  writeFiles(plain, { 'a.txt': 'a\n', 'node_modules/x': 'x' });
  const paths = ['a.txt', 'made.txt', 'node_modules/x', '../outside'];
  expect(await textsAtStart(plain, () => writeFiles(plain, { 'a.txt': '', 'made.txt': '' }), paths)).toEqual([
    'a\n',
    null,
    'unknown',
    'unknown',
  ]);
});
