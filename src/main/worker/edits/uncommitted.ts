import { execFile } from 'node:child_process';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { promisify } from 'node:util';
import { ownEnv } from '../process';
import { isWithin, realPath } from '../work-roots';
import { listGit, literal, queryGit } from '../workspace/git';
import { MAX_EDIT_BYTES } from './edit-store';
import type { Copy } from './told-edit';

/** Bytes of the copies that one run may hold. */
const MAX_COPIED = 20 * 1024 * 1024;
const MAX_FILES = 2000;

const run = promisify(execFile);

/** Null bytes for no file. */
type FileAtStart = Pick<Copy, 'bytes' | 'mode'>;

/**
 * For a tool that overwrites files without a word on what they held. Copies what no commit holds when the run begins; the
 * rest is in the last one. The answer tells what a file was; undefined when that can't be known.
 */
export function copyUncommitted(folder: string): (path: string) => Promise<FileAtStart | undefined> {
  const copied = copyChanges(folder).catch(() => null);
  return async (path) => {
    const found = await copied;
    if (!found || found.copies.has(path)) return found?.copies.get(path);
    const { folder: top, unseen, isRepository } = found;
    if (!isWithin(top, path) || unseen.some((place) => isWithin(place, path))) return undefined;
    return isRepository ? committedFile(top, relative(top, path).replaceAll('\\', '/')) : { bytes: null };
  };
}

/** No file only if git doesn't know it: one that is taken for new may be deleted later. */
async function committedFile(folder: string, path: string): Promise<FileAtStart | undefined> {
  try {
    const entry = await queryGit(folder, ['ls-files', '--stage', '-z', '--', literal(path)]);
    if (!entry) return { bytes: null };
    // With the line ends that git gives the files of this folder.
    const options = { cwd: folder, env: ownEnv(), encoding: 'buffer', maxBuffer: MAX_EDIT_BYTES } as const;
    const bytes = (await run('git', ['cat-file', '--filters', `HEAD:./${path}`], options)).stdout;
    // Of the permissions git knows only whether a file is a program.
    return { bytes, ...(entry.startsWith('100755') && { mode: 0o777 }) };
  } catch {
    return undefined;
  }
}

interface Listing {
  files: string[];
  /** Folders that weren't looked into. */
  unseen: string[];
  isRepository: boolean;
}

async function copyChanges(folder: string) {
  const real = realPath(folder);
  const copies = new Map<string, FileAtStart | undefined>();
  const { files, unseen, isRepository } = await listUncommitted(real);
  let room = MAX_COPIED;
  for (const path of files.slice(0, MAX_FILES).map(realPath)) {
    const found = await stat(path).catch(() => null);
    if (!found?.isFile()) continue;
    const fits = found.size <= Math.min(room, MAX_EDIT_BYTES);
    if (fits) room -= found.size;
    const bytes = fits ? await readFile(path).catch(() => undefined) : undefined;
    copies.set(path, bytes && { bytes, mode: found.mode });
  }
  return { folder: real, copies, unseen: files.length > MAX_FILES ? [real] : unseen, isRepository };
}

/** Changed, new and ignored files, but not what is in ignored folders. Outside a repository all files. */
async function listUncommitted(folder: string): Promise<Listing> {
  const top = await queryGit(folder, ['rev-parse', '--show-toplevel']).catch(() => null);
  if (top === null) return listFiles(folder);
  const status = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=all', '--ignored=matching'];
  const entries = await listGit(folder, [...status, '--', '.']);
  const paths = entries.map((entry) => join(top.trimEnd(), entry.slice(3)));
  return {
    files: paths.filter((path) => !path.endsWith(sep)),
    unseen: paths.filter((path) => path.endsWith(sep)).map((path) => path.slice(0, -1)),
    isRepository: true,
  };
}

/** The files nearest to the top. */
async function listFiles(top: string): Promise<Listing> {
  const listing: Listing = { files: [], unseen: [], isRepository: false };
  const folders = [top];
  for (const [index, folder] of folders.entries()) {
    const isEnough = listing.files.length > MAX_FILES || index > MAX_FILES || /[/\\](node_modules|\.git)$/.test(folder);
    const entries = isEnough ? null : await readdir(folder, { withFileTypes: true }).catch(() => null);
    if (!entries) listing.unseen.push(folder);
    for (const entry of entries ?? []) {
      if (entry.isFile()) listing.files.push(join(folder, entry.name));
      else if (entry.isDirectory()) folders.push(join(folder, entry.name));
    }
  }
  return listing;
}
