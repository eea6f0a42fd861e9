import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { compareNames } from '../../../common/names';
import type { WorkerRequests, WorkspaceSearchMatch } from '../../../common/worker';
import { gitSoFar } from './git';

const MAX_FILES = 50_000;
const MAX_MATCHES = 60;
const MAX_QUERY = 200;
const MAX_FOLDERS_KEPT = 8;
/** How long renewing the names may take for a search to wait for them. */
const QUICK_MS = 25;

const EXCLUDED_DIRS = new Set([
  'node_modules',
  '.git',
  'dist',
  'build',
  '.next',
  'target',
  '__pycache__',
  '.venv',
  'venv',
  'coverage',
  '.turbo',
  '.cache',
]);

interface NameList {
  /** Files, and folders with "/" at their end. */
  paths: string[];
  /** What git had printed for them. */
  source: string;
  renewal: Promise<void> | null;
  /** How long the last renewal took, in milliseconds. */
  renewedIn: number;
}

/** The latest searched folders, the last one at the end. */
const lists = new Map<string, NameList>();

type Search = WorkerRequests['worker:workspace-search'];

/** Files and folders of the workspace whose path matches what a person typed, best first. */
export async function searchWorkspaceFiles({ repoPath, query }: Search['payload']): Promise<Search['result']> {
  const wanted = query.trim().toLowerCase().slice(0, MAX_QUERY);
  if (!wanted) return { matches: [] };
  return { matches: await onDisk(repoPath, bestMatches(await workspacePaths(repoPath), wanted)) };
}

/** The names may be older than the folder, and git names a submodule like a file. */
async function onDisk(folder: string, paths: string[]): Promise<WorkspaceSearchMatch[]> {
  const matches = await Promise.all(
    paths.map(async (path): Promise<WorkspaceSearchMatch[]> => {
      const found = await lstat(join(folder, path)).catch(() => null);
      return found ? [{ path: path.replace(/\/$/, ''), type: found.isDirectory() ? 'dir' : 'file' }] : [];
    }),
  );
  return matches.flat();
}

/**
 * The names are kept per folder and renewed at each search. A small folder's renewal is waited for; a large one's
 * serves the next letter typed.
 */
async function workspacePaths(folder: string): Promise<string[]> {
  const list = lists.get(folder) ?? { paths: [], source: '', renewal: null, renewedIn: 0 };
  lists.delete(folder);
  lists.set(folder, list);
  if (lists.size > MAX_FOLDERS_KEPT) lists.delete(lists.keys().next().value!);
  list.renewal ??= renew(folder, list).finally(() => {
    list.renewal = null;
  });
  if (!list.source) await list.renewal;
  else if (list.renewedIn < QUICK_MS) await Promise.race([list.renewal, setTimeout(QUICK_MS)]);
  return list.paths;
}

async function renew(folder: string, list: NameList): Promise<void> {
  const start = performance.now();
  const source = await gitSoFar(folder, ['ls-files', '-co', '--exclude-standard', '-z']);
  list.renewedIn = performance.now() - start;
  if (source === list.source) return;
  list.source = source;
  list.paths = pathsOf(source);
}

/** The files that git names, each after the folders above it. */
export function pathsOf(source: string): string[] {
  const paths: string[] = [];
  /** Whether a folder may be searched. */
  const folders = new Map<string, boolean>([['', true]]);
  const visit = (folder: string): boolean => {
    const known = folders.get(folder);
    if (known !== undefined) return known;
    const slash = folder.lastIndexOf('/', folder.length - 2) + 1;
    const open = visit(folder.slice(0, slash)) && !EXCLUDED_DIRS.has(folder.slice(slash, -1));
    folders.set(folder, open);
    if (open) paths.push(folder);
    return open;
  };
  let files = 0;
  // Names end with NUL: what follows the last one was cut off.
  for (let start = 0, end = source.indexOf('\0'); end >= 0 && files < MAX_FILES; end = source.indexOf('\0', start)) {
    const path = source.slice(start, end);
    start = end + 1;
    const slash = path.lastIndexOf('/') + 1;
    const open = visit(path.slice(0, slash));
    // git names a repository within the folder by "/" at its end, and a file in conflict several times over.
    if (!open || slash === path.length || EXCLUDED_DIRS.has(path.slice(slash)) || path === paths.at(-1)) continue;
    paths.push(path);
    files += 1;
  }
  return paths;
}

interface Scored {
  path: string;
  score: number;
}

const better = (a: Scored, b: Scored) => b.score - a.score || compareNames(a.path, b.path);

function bestMatches(paths: string[], query: string): string[] {
  // Only the best so far are kept in order: one letter matches nearly every path of a large repository.
  const best: Scored[] = [];
  for (const path of paths) {
    const score = searchScore(path, query);
    if (score === null) continue;
    const match = { path, score };
    if (best.length === MAX_MATCHES) {
      if (better(match, best.at(-1)!) >= 0) continue;
      best.pop();
    }
    const at = best.findIndex((other) => better(match, other) < 0);
    best.splice(at < 0 ? best.length : at, 0, match);
  }
  return best.map(({ path }) => path);
}

/** How well a path answers a lower-case query: its name counts more than the way to it. Null when it doesn't. */
export function searchScore(path: string, query: string): number | null {
  const text = path.toLowerCase();
  const name = text.lastIndexOf('/') + 1;
  const at = text.indexOf(query, name);
  if (at === name) return text.length === name + query.length ? 1000 : 800;
  if (at > name) return 600;
  if (text.includes(query)) return 400;
  let score = 200;
  let next = 0;
  for (const char of query) {
    const at = text.indexOf(char, next);
    if (at < 0) return null;
    score += at === next ? 3 : 1;
    next = at + char.length;
  }
  return score;
}
