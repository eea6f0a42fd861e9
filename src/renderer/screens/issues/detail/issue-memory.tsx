import { Brain } from 'lucide-react';
import { memo } from 'react';
import { SectionHeader } from '../../../kit/section-header';
import { knowledgeHref } from '../../../navigation/knowledge-href';
import { Link } from '../../../navigation/router';
import { ScopeMemoryPanel } from '../../../widgets/memory/scope-memory-panel';
import { useMemoryChanges } from '../../../widgets/memory/use-memory-changes';

interface Props {
  orgId: string;
  issueId: string;
  repoUrl: string;
}

export const IssueMemory = memo(function IssueMemory({ orgId, issueId, repoUrl }: Props) {
  // What an attempt taught is stored after the issue's own last change, so no poll of the issue would bring it.
  const refreshKey = useMemoryChanges(orgId);
  return (
    <section aria-label="Issue memory">
      <div className="flex items-baseline justify-between gap-4">
        <SectionHeader
          icon={Brain}
          title="Issue memory"
          description="Injected on this issue's agent runs with workspace + repository memory. Promote learnings when they apply more broadly."
        />
        <Link href={knowledgeHref(orgId)} className="shrink-0 text-ui text-accent-text hover:underline">
          Knowledge →
        </Link>
      </div>
      <ScopeMemoryPanel
        orgId={orgId}
        query={{ issue: issueId }}
        writeScope={{ scope: 'issue', scopeId: issueId }}
        writeLabel="Add issue memory"
        canWrite
        promotable
        defaultRepoUrl={repoUrl}
        emptyTitle="No issue memory yet"
        refreshKey={refreshKey}
      />
    </section>
  );
});
