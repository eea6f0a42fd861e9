import { execFile } from 'node:child_process';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { promisify } from 'node:util';
import { ownEnv } from '../process';
import { isWithin, realPath } from '../work-roots';
import { ALL_NAMES, literal, queryGit } from '../workspace/git';
import { MAX_EDIT_BYTES } from './edit-store';

/** Bytes of the copies that one run may hold. */
const MAX_COPIED = 20 * 1024 * 1024;
const MAX_FILES = 2000;

const run = promisify(execFile);

/**
 * For a tool that overwrites files without a word on what they held. Copies what no commit holds when the run begins; the
 * rest is in the last one. The answer tells what a file held; undefined when that can't be known.
 */
export function copyUncommitted(folder: string): (path: string) => Promise<Buffer | null | undefined> {
  const copied = copyChanges(folder).catch(() => null);
  return async (path) => {
    const found = await copied;
    if (!found || found.copies.has(path)) return found?.copies.get(path);
    const { folder: top, unseen, isRepository } = found;
    if (!isWithin(top, path) || unseen.some((place) => isWithin(place, path))) return undefined;
    return isRepository ? committedText(top, relative(top, path).replaceAll('\\', '/')) : null;
  };
}

/** Null only for a file that git doesn't know: one that is taken for new may be deleted later. */
async function committedText(folder: string, path: string): Promise<Buffer | null | undefined> {
  try {
    if (!(await queryGit(folder, ['ls-files', '-z', '--', literal(path)]))) return null;
    // With the line ends that git gives the files of this folder.
    const options = { cwd: folder, env: ownEnv(), encoding: 'buffer', maxBuffer: MAX_EDIT_BYTES } as const;
    return (await run('git', ['cat-file', '--filters', `HEAD:./${path}`], options)).stdout;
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
  const copies = new Map<string, Buffer | undefined>();
  const { files, unseen, isRepository } = await listUncommitted(real);
  let room = MAX_COPIED;
  for (const path of files.slice(0, MAX_FILES).map(realPath)) {
    const found = await stat(path).catch(() => null);
    if (!found?.isFile()) continue;
    const fits = found.size <= Math.min(room, MAX_EDIT_BYTES);
    if (fits) room -= found.size;
    copies.set(path, fits ? await readFile(path).catch(() => undefined) : undefined);
  }
  return { folder: real, copies, unseen: files.length > MAX_FILES ? [real] : unseen, isRepository };
}

/** Changed, new and ignored files, but not what is in ignored folders. Outside a repository all files. */
async function listUncommitted(folder: string): Promise<Listing> {
  const top = await queryGit(folder, ['rev-parse', '--show-toplevel']).catch(() => null);
  if (top === null) return listFiles(folder);
  const status = ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=all', '--ignored=matching'];
  const entries = (await queryGit(folder, [...status, '--', '.'], ALL_NAMES)).split('\0').filter(Boolean);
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
