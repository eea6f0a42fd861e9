import { Plug } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { EmptyHint } from '../../kit/empty-hint';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { Link, useRouter } from '../../navigation/router';
import { useAuth } from '../../state/auth';
import { scopeOf } from '../../state/scope-of';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { canManageOrg } from '../../state/workspace-roles';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { type HubTab, TABS, WorkspaceHub } from './workspace-hub';

/** Where a workspace connects outside tools for its agents, and governs them. */
export function IntegrationsPage() {
  const { user, loading } = useAuth();
  if (user) return <IntegrationsBody userId={user.id} />;
  return (
    <div className="flex h-full items-center justify-center">
      {!loading && (
        <Link href="/login?redirect=/integrations" className="text-accent-text hover:underline">
          Sign in
        </Link>
      )}
    </div>
  );
}

/** The address with these keys set, or without those that are null. */
function addressWith(search: URLSearchParams, changes: Record<string, string | null>): string {
  const next = new URLSearchParams(search);
  for (const [key, value] of Object.entries(changes)) {
    if (value === null) next.delete(key);
    else next.set(key, value);
  }
  return `/integrations?${next}`;
}

function IntegrationsBody({ userId }: { userId: string }) {
  const search = useSearchParams();
  const router = useRouter();
  const askedOrg = search.get('org') ?? undefined;
  const workspace = useWorkspaceScope(askedOrg);
  const { orgId, reloadOrgs, selectScope } = workspace;
  const tab = TABS.find(({ id }) => id === search.get('tab'))?.id ?? 'marketplace';
  const [returnError, setReturnError] = useState('');

  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[integrations] workspaces failed', error));
  }, [reloadOrgs]);

  // The sidebar names the workspace whose connections these are.
  useEffect(() => {
    if (askedOrg) selectScope(scopeOf(askedOrg));
  }, [askedOrg, selectScope]);

  useEffect(() => {
    const outcome = search.get('composio');
    if (outcome === null) return;
    if (outcome === 'connected') setReturnError('');
    if (outcome === 'error') setReturnError(search.get('message') || 'Connect failed');
    router.replace(addressWith(search, { composio: null, message: null }));
  }, [search, router]);

  const selectTab = (next: HubTab) => {
    setReturnError('');
    router.replace(addressWith(search, { tab: next }));
  };

  return (
    <DashboardShell
      onSelectScope={(scope) => {
        setReturnError('');
        selectScope(scope);
        // Left in the address, the former workspace would make a later link to it change nothing.
        if (askedOrg) router.replace(addressWith(search, { org: null }));
      }}
      onNewTeam={() => workspace.setCreatingOrg(true)}
      createHref={workspace.sessionCreateHref}
    >
      <div className={PAGE_COLUMN_CLASS}>
        <PageHeader title="Integrations" description="Connect tools for agent runs. Credentials stay on Nuvra." />
        {orgId ? (
          // Nothing that was loaded or typed for one workspace is left under the name of the next.
          <WorkspaceHub
            key={orgId}
            orgId={orgId}
            userId={userId}
            canManage={canManageOrg(workspace.activeOrg?.role)}
            tab={tab}
            onSelectTab={selectTab}
            returnError={returnError}
          />
        ) : (
          <EmptyHint icon={Plug} title="Integrations are per team">
            Switch to a team workspace in the sidebar.
          </EmptyHint>
        )}
      </div>
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
