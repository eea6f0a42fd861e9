/*
 * Shows one workspace's knowledge page: banners, the tab bar and the panel of the chosen tab. The
 * parent owns the tab, and clicks go back to it through onSelectTab. The overview is loaded here
 * once and shared by the panels, while a refreshKey passed down to the lists, the graph and the
 * activity tells them of changes and retries. The count on the learned tab comes from the open
 * feed if there is one, else from the overview.
 */
import { useState } from 'react';
import type { MemoryRepo } from '../../../../common/memory';
import { fetchOverview } from '../../../api/memories';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { LoadError } from '../../../kit/load-error';
import { SectionHeader } from '../../../kit/section-header';
import { Tabs } from '../../../kit/tabs';
import { useRefreshed } from '../../../lib/use-refreshed';
import { PageFailure } from '../../../widgets/memory/list-error';
import { repoLabel } from '../../../widgets/memory/memory-labels';
import type { ScopeChoice } from '../../../widgets/memory/scope-fields';
import { useMemoryChanges } from '../../../widgets/memory/use-memory-changes';
import { ActivityPanel } from './activity-panel';
import { MemoryGraph } from './graph/memory-graph';
import { LearnedFeed } from './learned-feed';
import { MemoryBrowser } from './memory-browser';
import { Overview } from './overview';
import { BrainSettingsPanel } from './settings/brain-settings-panel';
import { type KnowledgeTab, TABS } from './tabs';

interface Props {
  orgId: string;
  /**
   * Changes the hint of the workspace scope, and is handed on to the activity and settings panels.
   */
  canManage: boolean;
  tab: KnowledgeTab;
  /** The memory whose drawer a browser opens at once. */
  memoryId?: string;
  /**
   * Called by the tab bar, by the banner's button with 'settings', and by the overview panel.
   */
  onSelectTab: (tab: KnowledgeTab) => void;
}

/**
 * Lists the two fixed choices first, then one for each known repository, so two repositories give
 * four choices. The "New repository…" entry has no scopeId, which is what sets it apart from the
 * known ones. The default covers the time before the overview has loaded.
 */
const workspaceScopes = (canManage: boolean, repos: MemoryRepo[] = []): ScopeChoice[] => [
  {
    scope: 'shared',
    label: 'Workspace',
    hint: canManage ? 'Every run in this team' : 'Sent as a proposal for admin review',
  },
  { scope: 'repo', label: 'New repository…', hint: 'Bind to a repository URL' },
  ...repos.map((repo) => ({
    scope: 'repo' as const,
    scopeId: repo.repoKey,
    label: repoLabel(repo),
    hint: 'Injected only on runs for this repository',
  })),
];

/** The memory of one workspace, kept current by its socket. */
export function KnowledgeTabs({ orgId, canManage, tab, memoryId, onSelectTab }: Props) {
  // A retry raises this number and with it refreshKey, so the open panel gets a new key along with
  // the overview.
  const [retries, setRetries] = useState(0);
  // The arrow function is needed because reload is declared on the next line: passing it directly
  // would read it too early and throw. The type is written out because inferring it would go in a
  // circle through reload and back to refreshKey. With 4 from the hook and 1 retry, the key is 5.
  const refreshKey: number = useMemoryChanges(orgId, () => reload()) + retries;
  const { data: overview, error, reload } = useRefreshed(orgId, fetchOverview, refreshKey);

  // Null means that no feed has reported yet. The reset below runs during render, so React renders
  // again at once with the cleared value, and its null check keeps that from looping.
  const [feedCount, setFeedCount] = useState<number | null>(null);
  // Once the feed is gone, its count no longer follows new proposals.
  if (tab !== 'learned' && feedCount !== null) setFeedCount(null);
  // A reported 0 must win over an older overview that still says 3, hence ?? and not ||.
  const proposals = feedCount ?? overview?.counts.proposed;

  const live = { orgId, refreshKey };
  // The panel is keyed by tab, so a switch mounts its content anew and drops local state such as
  // filters. Both browsers are keyed by memoryId for the same reason: another memory to open
  // mounts a fresh browser, which takes it as its initial one.
  return (
    <PageFailure value={error}>
      <div className="mb-4 flex flex-col gap-2 empty:hidden">
        {overview && !overview.settings.supermemoryConfigured && (
          <Banner
            tone="warning"
            action={
              <Button size="sm" onClick={() => onSelectTab('settings')}>
                Open settings →
              </Button>
            }
          >
            Connect Supermemory to start storing memories. Agents run without shared memory until then.
          </Banner>
        )}
        {error && <LoadError message={error} onRetry={() => setRetries(retries + 1)} />}
      </div>
      {/* Closer together, all seven fit into the smallest window. */}
      <div className="@max-2xl:[--tab-space:6px]">
        <Tabs
          label="Knowledge"
          active={tab}
          onChange={onSelectTab}
          tabs={TABS.map((each) => (each.id === 'learned' ? { ...each, count: proposals } : each))}
        />
      </div>
      <div key={tab} data-whole role="tabpanel" className="@container pt-4">
        {tab === 'overview' && <Overview overview={overview} onOpenTab={onSelectTab} />}
        {tab === 'memories' && (
          <>
            <SectionHeader
              title="Workspace & repository memory"
              description="Org-wide decisions and repo-bound facts. Repository memories are only injected when a run's repo matches."
            />
            <MemoryBrowser
              key={memoryId}
              {...live}
              baseQuery={{ scope: ['shared', 'repo'] }}
              scopes={workspaceScopes(canManage, overview?.repos)}
              repos={overview?.repos}
              initialOpenId={memoryId}
              emptyTitle="No workspace memory yet"
            />
          </>
        )}
        {tab === 'learned' && (
          <LearnedFeed {...live} hasService={overview?.settings.keySource === 'org'} onCountChange={setFeedCount} />
        )}
        {tab === 'graph' && (
          <>
            <SectionHeader
              title="Memory graph"
              description="Memories clustered by container tag, with supersede chains and evidence links."
            />
            <MemoryGraph {...live} />
          </>
        )}
        {tab === 'mine' && (
          <>
            <SectionHeader
              title="My memory in this team"
              description="Only you can see these. They're included only in runs you plove, in sessions that nobody else can open — never when a teammate ploves. An agent still knows them if you invite somebody later: write /clear to it first."
            />
            <MemoryBrowser
              key={memoryId}
              {...live}
              baseQuery={{ mine: true }}
              scopes={[{ scope: 'user', label: 'Personal' }]}
              initialOpenId={memoryId}
              emptyTitle="No personal memory yet"
            />
          </>
        )}
        {tab === 'activity' && <ActivityPanel {...live} canManage={canManage} />}
        {tab === 'settings' && (
          <BrainSettingsPanel orgId={orgId} canManage={canManage} usage={overview?.usage} onChanged={reload} />
        )}
      </div>
    </PageFailure>
  );
}
