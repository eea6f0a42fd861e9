import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createFolder, folderAround, listDrives, openFolder } from './folders';

let root: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'nuvra-folders-'));
  for (const name of ['src 10', 'src 2', '.git']) mkdirSync(join(root, name));
  writeFileSync(join(root, 'file'), '');
  symlinkSync(join(root, 'src 2'), join(root, 'linked'));
  symlinkSync(join(root, 'gone'), join(root, 'broken'));
});

afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a folder shows the visible folders inside, in the order that people count in', async () => {
  expect(await openFolder(root, '')).toMatchObject({ path: root, folders: ['linked', 'src 2', 'src 10'] });
  expect(await openFolder(root, ' src 2 ')).toEqual({ path: join(root, 'src 2'), parent: root, folders: [] });
  expect((await openFolder(root, '~')).path).toBe(homedir());
  expect((await openFolder(root, '/')).parent).toBeNull();
});

test('what can not be opened or created is told in a sentence', async () => {
  await expect(openFolder(root, 'file')).rejects.toThrow(`There is no folder ${join(root, 'file')}.`);
  await expect(createFolder(root, 'src 2')).rejects.toThrow('src 2 exists already.');
  for (const name of ['..', '../x', 'a/b', '.'])
    await expect(createFolder(root, name)).rejects.toThrow('name of a folder');
  expect(await createFolder(root, 'new')).toEqual({ path: join(root, 'new'), parent: root, folders: [] });
});

test('on Windows one gets from one drive to another', async () => {
  expect(folderAround('C:\\Users', 'win32')).toBe('C:\\');
  expect(folderAround('C:\\', 'win32')).toBe('Drives');
  const canOpen = async (drive: string) => ['C:\\', 'E:\\'].includes(drive);
  expect(await listDrives(canOpen)).toMatchObject({ folders: ['C:\\', 'E:\\'], isFolder: false });
});
