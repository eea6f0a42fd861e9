import { useRef, useState } from 'react';
import { stageWorkspaceGit, unstageWorkspaceGit } from '../../api/agent-workspace';
import type { Git } from './use-git';

type Ticks = ReadonlyMap<string, boolean>;

/** People tick files faster than git answers: each tick shows at once, and those made meanwhile go out together. */
export function useTicks({ snapshot, busy, run }: Git) {
  const isTelling = busy === 'tick';
  const [ticks, setTicks] = useState<Ticks>(new Map());
  const untold = useRef<Ticks>(ticks);

  const tell = async (roomId: string, agentId: string) => {
    let answer = snapshot!;
    while (untold.current.size > 0) {
      const told = [...untold.current];
      untold.current = new Map();
      for (const [isStaged, send] of [[true, stageWorkspaceGit] as const, [false, unstageWorkspaceGit] as const]) {
        const paths = told.filter((tick) => tick[1] === isStaged).map(([path]) => path);
        if (paths.length > 0) answer = await send(roomId, agentId, paths);
      }
    }
    return answer;
  };
  return {
    snapshot:
      snapshot && isTelling
        ? {
            ...snapshot,
            changes: snapshot.changes.map((change) => ({ ...change, staged: ticks.get(change.path) ?? change.staged })),
          }
        : snapshot,
    tick(path: string, isStaged: boolean) {
      // What is left of a failed turn was taken back on the screen as well.
      const more = (former: Ticks): Ticks => new Map([...(isTelling ? former : []), [path, isStaged]]);
      untold.current = more(untold.current);
      setTicks(more(ticks));
      run('tick', tell);
    },
  };
}
