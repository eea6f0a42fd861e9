import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import type { FolderView } from '../../common/bridge';

/** The folder at a path that a person typed or chose; it may start from the one shown, or from home with "~". */
export async function openFolder(from: string, path: string): Promise<FolderView> {
  const wanted = path.trim().replace(/^~(?=$|[\\/])/, homedir());
  const folder = resolve(from, wanted);
  const entries = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT' || error.code === 'ENOTDIR') throw new Error(`There is no folder ${folder}.`);
    throw new Error(`The folder ${folder} can't be opened.`);
  });
  const isFolder = async (name: string) => (await stat(join(folder, name)).catch(() => null))?.isDirectory() ?? false;
  const folders = await Promise.all(
    entries
      .filter((entry) => !entry.name.startsWith('.') && (entry.isDirectory() || entry.isSymbolicLink()))
      .map(async (entry) => (entry.isDirectory() || (await isFolder(entry.name)) ? [entry.name] : [])),
  );
  // Made here: it takes so long that every start would wait for it.
  const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });
  const parent = dirname(folder);
  return { path: folder, parent: parent === folder ? null : parent, folders: folders.flat().sort(compare) };
}

/** Makes a folder and opens it. */
export async function createFolder(parent: string, name: string): Promise<FolderView> {
  const folder = join(parent, name);
  if (name === '..' || basename(folder) !== name) throw new Error(`${name} can't be the name of a folder.`);
  await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'EEXIST') throw new Error(`${name} exists already.`);
    throw new Error(`The folder ${name} can't be created here.`);
  });
  return openFolder(folder, '');
}
