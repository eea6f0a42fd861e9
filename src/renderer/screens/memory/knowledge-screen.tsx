import { useEffect } from 'react';
import { EmptyHint } from '../../kit/empty-hint';
import { PageHeader } from '../../kit/page-header';
import { Link } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { scopeOf } from '../../state/scope-of';
import { canManageOrg } from '../../state/workspace-roles';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { useListPage } from '../../widgets/page/use-list-page';
import { KnowledgeTabs } from './knowledge/knowledge-tabs';
import { tabOf } from './knowledge/tabs';

/** Where a workspace looks after its team memory. */
export function KnowledgePage() {
  const { user, loading } = useAuth();
  if (user) return <KnowledgeBody />;
  return (
    <div className="flex h-full items-center justify-center">
      {!loading && (
        <Link href="/login?redirect=/knowledge" className="text-accent-text hover:underline">
          Sign in
        </Link>
      )}
    </div>
  );
}

function KnowledgeBody() {
  const { workspace, search, setParams, shell } = useListPage('/knowledge');
  const { orgId, reloadOrgs, selectScope } = workspace;
  const askedOrg = search.get('org');
  const tab = tabOf(search);

  // The person's role may have changed.
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[knowledge] workspaces failed', error));
  }, [reloadOrgs]);

  // The sidebar names the workspace whose memory this is.
  useEffect(() => {
    if (askedOrg) selectScope(scopeOf(askedOrg));
  }, [askedOrg, selectScope]);

  return (
    <DashboardShell
      {...shell}
      onSelectScope={(scope) => {
        selectScope(scope);
        // The workspace and the memory that the address names are the former ones.
        setParams({ org: null, memory: null, tab });
      }}
    >
      <div className="mx-auto max-w-[1040px] px-5 py-8 @3xl:px-8">
        <PageHeader
          title="Knowledge"
          description="The team brain every agent reads from — workspace decisions, repository facts, room handoffs, and your personal notes, stored in Supermemory."
        />
        {orgId ? (
          <KnowledgeTabs
            key={orgId}
            orgId={orgId}
            canManage={canManageOrg(workspace.activeOrg?.role)}
            tab={tab}
            memoryId={search.get('memory') ?? undefined}
            onSelectTab={(next) => setParams({ tab: next })}
          />
        ) : (
          <EmptyHint title="Knowledge lives in a team">Switch to a team workspace in the sidebar.</EmptyHint>
        )}
      </div>
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
