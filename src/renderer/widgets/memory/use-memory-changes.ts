import { useReducer } from 'react';
import { useWorkspaceSocket } from '../../state/use-workspace-socket';

/** A counter that rises whenever the workspace's memory may have changed: the `refreshKey` of its lists. */
export function useMemoryChanges(orgId: string, onEpochBumped?: () => void): number {
  const [changes, bump] = useReducer((count: number) => count + 1, 0);
  useWorkspaceSocket(orgId, {
    'memory-updated': bump,
    'memory-proposal': bump,
    'memory-epoch-bumped': onEpochBumped,
    // What was announced while the connection was down is lost.
    connect: bump,
  });
  return changes;
}
