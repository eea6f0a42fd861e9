import type { WorkspaceEntry } from '../../../common/worker';

/** The measures of the file tree, in pixels. */
export const ROW_BASE_PX = 8;
/** For each folder level. */
export const INDENT_PX = 14;

export interface Folder {
  /** The last listing that arrived. */
  entries?: WorkspaceEntry[];
  loading: boolean;
  /** Of the last try; it stays while the next one is under way. */
  error?: string;
  /** The same may go well later. */
  isAway?: boolean;
}

/** An entry, or the one line that stands in an open folder without entries. */
export type TreeRow = { key: string; depth: number } & ({ entry: WorkspaceEntry } | { folder: Folder | undefined });

/** The tree as the flat list of its visible rows. The root's path is "". */
export function treeRows(folders: ReadonlyMap<string, Folder>, expanded: ReadonlySet<string>): TreeRow[] {
  const rows: TreeRow[] = [];
  const add = (path: string, depth: number) => {
    const folder = folders.get(path);
    if (!folder?.entries?.length) rows.push({ key: `${path}/`, depth, folder });
    for (const entry of folder?.entries ?? []) {
      rows.push({ key: entry.path, depth, entry });
      if (entry.type === 'dir' && expanded.has(entry.path)) add(entry.path, depth + 1);
    }
  };
  add('', 0);
  return rows;
}
