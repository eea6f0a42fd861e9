import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { fetchWorkspaceFiles } from '../../api/agent-workspace';
import { failureText } from '../../lib/resource';
import { type Folder, treeRows } from './file-tree';

/** An agent's folders, each listed when it is first opened. For a caller that is keyed by the agent. */
export function useFileTree(roomId: string, agentId: string) {
  const [folders, setFolders] = useState<ReadonlyMap<string, Folder>>(new Map());
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());

  async function list(path: string): Promise<void> {
    const set = (folder: Folder) =>
      setFolders((all) => new Map(all).set(path, { entries: all.get(path)?.entries, ...folder }));
    set({ loading: true });
    try {
      set({ entries: await fetchWorkspaceFiles(roomId, agentId, path), loading: false });
    } catch (error) {
      set({ loading: false, error: failureText(error, 'Failed to list files') });
    }
  }
  const listRoot = useEffectEvent(() => list(''));
  useEffect(() => void listRoot(), []);

  function open(paths: string[]): void {
    setExpanded(new Set([...expanded, ...paths]));
    for (const path of paths) {
      const folder = folders.get(path);
      if (!folder?.entries && !folder?.loading) void list(path);
    }
  }

  return {
    root: folders.get(''),
    rows: useMemo(() => treeRows(folders, expanded), [folders, expanded]),
    expanded,
    open,
    toggle(path: string) {
      if (expanded.has(path)) setExpanded(new Set([...expanded].filter((other) => other !== path)));
      else open([path]);
    },
    collapse: () => setExpanded(new Set()),
    refresh() {
      for (const path of ['', ...expanded]) void list(path);
    },
  };
}
