import { randomBytes } from 'node:crypto';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { loadEdit, type StoredEdit, saveEdit } from './edit-store';
import { revertEdit } from './revert-edit';

let folder: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'revert-edit-')));
  vi.stubEnv('HOME', folder);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

const at = (name: string) => join(folder, name);
const bytes = (text: string | null) => (text === null ? null : Buffer.from(text, 'latin1'));
const edit = (name: string, before: string | null, after: string | null, more?: Partial<StoredEdit>): StoredEdit => ({
  name,
  path: at(name),
  before: bytes(before),
  after: bytes(after),
  ...more,
});
const read = (name: string) => (existsSync(at(name)) ? readFileSync(at(name), 'latin1') : null);

test.each<
  [what: string, before: string | null, after: string | null, now: string | null, expected: string | null | RegExp]
>([
  ['an edit among others’ lines', 'a\xe9\nb\n', 'a\xe9\nX\n', 'P\na\xe9\nX\n', 'P\na\xe9\nb\n'],
  ['an edit that was changed since', 'a\nb\n', 'a\nX\n', 'a\nP\n', /^What this edit wrote in a\.txt was changed since/],
  ['an edit of a file that is gone', 'a\n', 'X\n', null, /^a\.txt isn’t there any more/],
  ['a new file', null, 'X\n', 'X\n', null],
  ['a new, empty file', null, '', '', null],
  ['a new file in which somebody wrote', null, 'X\n', 'X\nP\n', /^a\.txt was changed after this edit had made it/],
  ['a deleted file', 'a\n', null, null, 'a\n'],
  ['a deleted, empty file', '', null, null, ''],
  ['a deleted file whose name is taken', 'a\n', null, 'P\n', /^There is another a\.txt now/],
])('%s', async (_, before, after, now, expected) => {
  if (now !== null) writeFileSync(at('a.txt'), now, 'latin1');
  const revert = revertEdit(edit('a.txt', before, after));
  if (expected instanceof RegExp) await expect(revert).rejects.toThrow(expected);
  else await revert;
  expect(read('a.txt')).toBe(expected instanceof RegExp ? now : expected);
});

test('a moved file goes back to its name, unless that is taken', async () => {
  const moved = edit('old.txt', 'a\nb\n', 'a\nX\n', { movedTo: { name: 'new.txt', path: at('new.txt') } });
  writeFileSync(at('new.txt'), 'a\nX\nP\n');
  writeFileSync(at('old.txt'), 'P\n');
  await expect(revertEdit(moved)).rejects.toThrow('There is another old.txt now');
  rmSync(at('old.txt'));
  await revertEdit(moved);
  expect([read('old.txt'), read('new.txt')]).toEqual(['a\nb\nP\n', null]);
});

test('a file keeps its permissions, and a folder that has gone with it comes back', async () => {
  writeFileSync(at('run.sh'), 'X\n', { mode: 0o755 });
  await revertEdit(edit('run.sh', 'a\n', 'X\n'));
  await revertEdit(edit('gone/deep/run.sh', 'a\n', null, { mode: 0o755 }));
  expect([at('run.sh'), at('gone/deep/run.sh')].map((path) => lstatSync(path).mode & 0o777)).toEqual([0o755, 0o755]);
});

test('a link that has taken the place of the file or its folder is not followed', async () => {
  mkdirSync(at('outside'));
  writeFileSync(at('outside/a.txt'), 'X\n');
  symlinkSync(at('outside'), at('inside'));
  symlinkSync(at('outside/a.txt'), at('a.txt'));
  for (const name of ['inside/a.txt', 'a.txt']) {
    await expect(revertEdit(edit(name, 'a\n', 'X\n'))).rejects.toThrow(`${name} leads to another place now.`);
    await expect(revertEdit(edit(name, null, 'X\n'))).rejects.toThrow();
  }
  expect(read('outside/a.txt')).toBe('X\n');
});

test('git’s own records stay', async () => {
  mkdirSync(at('.git'));
  writeFileSync(at('.git/config'), 'X\n');
  await expect(revertEdit(edit('.git/config', 'a\n', 'X\n'))).rejects.toThrow('git’s own records');
});

test('edits are stored byte for byte, and the oldest make room for new ones', async () => {
  const noise = () => randomBytes(4000);
  const first = { ...edit('ä.txt', null, ''), before: noise(), after: null, mode: 0o644 };
  await saveEdit('run/1', first);
  expect(await loadEdit('run/1')).toEqual(first);
  await saveEdit('run/2', edit('b.txt', null, 'b'));
  expect(await loadEdit('run/2')).toEqual(edit('b.txt', null, 'b'));
  for (let n = 3; n < 9; n++) await saveEdit(`run/${n}`, { ...first, before: noise() }, 10_000);
  expect(await loadEdit('run/1')).toBeNull();
  expect(await loadEdit('run/8')).not.toBeNull();
  expect(await loadEdit('run/9')).toBeNull();
});
