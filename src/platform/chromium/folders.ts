import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, posix, resolve, win32 } from 'node:path';
import type { FolderView } from '../../common/bridge';
import { compareNames } from '../../common/names';

/** On Windows the drives lie side by side, with no folder around them. */
const DRIVES = 'Drives';

/** Null above the topmost. */
export function folderAround(folder: string, platform = process.platform): string | null {
  const parent = (platform === 'win32' ? win32 : posix).dirname(folder);
  if (parent !== folder) return parent;
  return platform === 'win32' ? DRIVES : null;
}

export async function listDrives(canOpen = (drive: string) => stat(drive).then(Boolean, () => false)) {
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `${letter}:\\`);
  const found = await Promise.all(letters.map(async (drive) => ((await canOpen(drive)) ? [drive] : [])));
  return { path: DRIVES, parent: null, folders: found.flat(), isFolder: false };
}

/** The folder at a path that a person typed or chose; it may start from the one shown, or from home with "~". */
export async function openFolder(from: string, path: string): Promise<FolderView> {
  if (process.platform === 'win32' && path === DRIVES) return listDrives();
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
  return { path: folder, parent: folderAround(folder), folders: folders.flat().sort(compareNames) };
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
