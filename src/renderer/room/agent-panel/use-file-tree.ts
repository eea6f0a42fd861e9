import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { fetchWorkspaceFiles } from '../../api/agent-workspace';
import { isAway } from '../../lib/no-answer';
import { usePoll } from '../../lib/on-view';
import { failureText, RETRY_MS } from '../../lib/resource';
import { type Folder, treeRows } from './file-tree';

/** An agent's folders, each listed when it is first opened. For a caller that is keyed by the agent. */
export function useFileTree(roomId: string, agentId: string) {
  const [folders, setFolders] = useState<ReadonlyMap<string, Folder>>(new Map());
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());

  async function list(path: string): Promise<void> {
    const set = (next: (last: Folder | undefined) => Folder) =>
      setFolders((all) => new Map(all).set(path, next(all.get(path))));
    set((last) => ({ ...last, loading: true }));
    try {
      const entries = await fetchWorkspaceFiles(roomId, agentId, path);
      set(() => ({ entries, loading: false }));
    } catch (error) {
      set((last) => ({
        entries: last?.entries,
        loading: false,
        error: failureText(error, 'Failed to list files'),
        isAway: isAway(error),
      }));
    }
  }
  const listRoot = useEffectEvent(() => list(''));
  useEffect(() => void listRoot(), []);
  const lost = [...folders].flatMap(([path, folder]) => (folder.isAway ? path : []));
  usePoll(() => lost.forEach((path) => void list(path)), lost.length > 0 ? RETRY_MS : 0, lost.length > 0, {
    later: true,
  });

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
