import { existsSync, mkdirSync, readlinkSync, realpathSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';
import { compareNames } from '../../common/names';
import type { FolderListing } from '../../common/worker';

const MAX_ENTRIES = 300;
const SEPARATORS = sep === '/' ? '/' : /[/\\]/;

export const OUTSIDE_ROOTS = "That folder is outside this machine's allowed folders";

/** Whether the path is the folder or lies below it; both resolved. */
export function isWithin(folder: string, path: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/**
 * The absolute path with every link resolved. What does not exist yet is placed in its nearest existing folder, and a
 * link to something missing counts as the place where writing through it would end up.
 */
export function realPath(path: string): string {
  // Links in a circle lead nowhere: the system refuses to follow them too.
  let linksLeft = 40;

  function withoutDots(absolute: string): string {
    try {
      return realpathSync.native(absolute);
    } catch {
      const parent = dirname(absolute);
      if (parent === absolute) return absolute;
      const folder = withoutDots(parent);
      const entry = join(folder, basename(absolute));
      let target: string;
      try {
        target = readlinkSync(entry);
      } catch {
        return entry;
      }
      return linksLeft-- > 0 ? follow(isAbsolute(target) ? target : folder + sep + target) : entry;
    }
  }

  /** A ".." leaves the folder that the links before it lead to, not the one that is written there. */
  function follow(written: string): string {
    const { root } = parse(written);
    let place = resolve(root);
    for (const part of written.slice(root.length).split(SEPARATORS)) {
      place = part === '..' ? dirname(withoutDots(place)) : join(place, part);
    }
    return withoutDots(place);
  }

  return follow(path);
}

/**
 * Where a path inside a folder really leads, or null when that is outside. Use the answer in place of the path.
 * For deleting, the path itself is not followed: a link goes, never its target, and the folder itself is no answer.
 */
export function resolveInside(folder: string, path: string, { forDelete = false } = {}): string | null {
  if (path.includes('\0')) return null;
  const root = realPath(folder);
  const wanted = resolve(folder, path);
  if (!forDelete) {
    const real = realPath(wanted);
    return isWithin(root, real) ? real : null;
  }
  const entry = join(realPath(dirname(wanted)), basename(wanted));
  return entry !== root && isWithin(root, entry) ? entry : null;
}

/**
 * The path within the folder with "/" separators, or null when it lies outside or is the folder itself. Links on the
 * way are followed; a link at its end is itself what git and a revert look at.
 */
export function resolveInRepo(folder: string, path: string): string | null {
  const entry = resolveInside(folder, path, { forDelete: true });
  return entry === null ? null : relative(realPath(folder), entry).replaceAll(sep, '/');
}

function canonical(path: string): string {
  const trimmed = path.trim();
  return realPath(/^~(?=$|[/\\])/.test(trimmed) ? homedir() + sep + trimmed.slice(2) : trimmed);
}

function canonicalList(paths: string[]): string[] {
  return [...new Set(paths.filter((path) => path.trim()).map(canonical))];
}

/** The folders of this machine in which the worker may act. Without any there is no limit. */
export class WorkRoots {
  private readonly local: string[];
  private server: string[] = [];

  constructor(local: string[] = []) {
    this.local = canonicalList(local);
  }

  setServerRoots(roots: string[] = []): void {
    this.server = canonicalList(roots);
  }

  get effective(): string[] {
    return [...new Set([...this.local, ...this.server])];
  }

  /** Where new checkouts go; it may not exist yet. */
  get workFolder(): string {
    return this.local[0] ?? this.server[0] ?? join(homedir(), 'nuvra-work');
  }

  /** Where new checkouts go; made when missing. */
  get workRoot(): string {
    mkdirSync(this.workFolder, { recursive: true });
    return this.workFolder;
  }

  /** Where a path really leads, or null when the worker may not act there. Use the answer in place of the path. */
  allowed(path: string): string | null {
    const roots = this.effective;
    const real = canonical(path);
    return roots.length === 0 || roots.some((root) => isWithin(root, real)) ? real : null;
  }

  /** The folder browser: the folders below one, or the top level without a path. */
  async listDirs(path?: string): Promise<FolderListing> {
    const roots = this.effective;
    const tops = roots.length > 0 ? roots : [realPath(homedir())];
    if (!path?.trim()) {
      return { path: '', parent: null, roots, entries: tops.filter((top) => existsSync(top)).map(folderEntry) };
    }
    const folder = this.allowed(path);
    if (!folder) throw new Error(OUTSIDE_ROOTS);
    const found = await stat(folder).catch((error) => {
      throw error.code === 'ENOENT' ? new Error(`${path} is no longer there`) : error;
    });
    if (!found.isDirectory()) throw new Error('Not a folder');
    const names = (await readdir(folder, { withFileTypes: true }))
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
      .sort(compareNames)
      .slice(0, MAX_ENTRIES);
    const above = dirname(folder);
    const atTop = tops.includes(folder) || above === folder || !this.allowed(above);
    return {
      path: folder,
      parent: atTop ? null : above,
      roots,
      entries: names.map((name) => folderEntry(join(folder, name))),
    };
  }
}

function folderEntry(path: string): FolderListing['entries'][number] {
  return { name: basename(path) || path, path, isGitRepo: existsSync(join(path, '.git')) };
}
