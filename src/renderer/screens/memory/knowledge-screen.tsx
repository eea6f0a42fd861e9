import { useEffect } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { EmptyHint } from '../../kit/empty-hint';
import { PageHeader } from '../../kit/page-header';
import { Link, useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { scopeOf } from '../../state/scope-of';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { canManageOrg } from '../../state/workspace-roles';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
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
  const search = useSearchParams();
  const router = useRouter();
  const askedOrg = search.get('org') || undefined;
  const workspace = useWorkspaceScope(askedOrg);
  const { orgId, reloadOrgs, selectScope } = workspace;
  const tab = tabOf(search);

  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[knowledge] workspaces failed', error));
  }, [reloadOrgs]);

  // The sidebar names the workspace whose memory this is.
  useEffect(() => {
    if (askedOrg) selectScope(scopeOf(askedOrg));
  }, [askedOrg, selectScope]);

  const show = (params: Record<string, string>) => router.replace(`/knowledge?${new URLSearchParams(params)}`);
  return (
    <DashboardShell
      onSelectScope={(scope) => {
        selectScope(scope);
        // The workspace and the memory that the address names are the former ones.
        show({ tab });
      }}
      onNewTeam={() => workspace.setCreatingOrg((isOpen) => !isOpen)}
      createHref={workspace.sessionCreateHref}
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
            onSelectTab={(next) => show({ ...Object.fromEntries(search), tab: next })}
          />
        ) : (
          <EmptyHint title="Knowledge lives in a team">Switch to a team workspace in the sidebar.</EmptyHint>
        )}
      </div>
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
