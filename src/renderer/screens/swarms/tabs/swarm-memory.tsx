/*
 * Shows one swarm's memory in the shared panel, under a short explanation. The swarm's id both
 * filters the query and names the scope that is written to, and the two must agree for an added
 * entry to belong to the list shown. The key from useMemoryChanges is handed on as the panel's
 * `refreshKey`.
 */
import { ScopeMemoryPanel } from '../../../widgets/memory/scope-memory-panel';
import { useMemoryChanges } from '../../../widgets/memory/use-memory-changes';

export function SwarmMemory({ orgId, swarmId, repoUrl }: { orgId: string; swarmId: string; repoUrl?: string }) {
  // The conclusion is stored after the swarm has ended, when nothing is polled any more.
  const refreshKey = useMemoryChanges(orgId);
  return (
    <div className="flex flex-col gap-3">
      <p className="text-ui text-muted">
        Orchestrator and workers search workspace + repository + this swarm's memory each cycle. The final conclusion
        lands here and is proposed to the workspace or repository for review.
      </p>
      <ScopeMemoryPanel
        orgId={orgId}
        query={{ swarm: swarmId }}
        writeScope={{ scope: 'swarm', scopeId: swarmId }}
        writeLabel="Add swarm memory"
        canWrite
        promotable
        defaultRepoUrl={repoUrl}
        emptyTitle="No swarm memory yet"
        refreshKey={refreshKey}
      />
    </div>
  );
}
