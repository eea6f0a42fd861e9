/*
 * Frames the integrations page for a signed-in user and feeds the hub inside it. The query string
 * holds the open tab and the outcome of a sign-in that came back. The outcome is moved into state
 * and taken off the address, while the tab stays there. Until there is a workspace id, a waiting
 * view takes the place of the hub.
 */
import { useEffect, useState } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { useChangeSearch } from '../../navigation/use-change-search';
import { canManageOrg } from '../../state/workspace-roles';
import { AwaitedWorkspace } from '../../widgets/page/awaited-workspace';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { SignedIn } from '../../widgets/page/signed-in';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';
import { type HubTab, TABS, WorkspaceHub } from './workspace-hub';

/** Where a workspace connects outside tools for its agents, and governs them. */
export const IntegrationsPage = () => (
  <SignedIn path="/integrations" waiting={null}>
    {({ id }) => <IntegrationsBody userId={id} />}
  </SignedIn>
);

function IntegrationsBody({ userId }: { userId: string }) {
  const search = useSearchParams();
  const changeSearch = useChangeSearch();
  const workspace = usePageWorkspace();
  const { orgId, selectScope } = workspace;
  // A missing or unknown tab in the address opens the marketplace.
  const tab = TABS.find(({ id }) => id === search.get('tab'))?.id ?? 'marketplace';
  const [returnError, setReturnError] = useState('');

  useEffect(() => {
    const outcome = search.get('composio');
    // Clearing the parameters below changes search and runs this effect again; that second run
    // ends here.
    if (outcome === null) return;
    if (outcome === 'connected') setReturnError('');
    if (outcome === 'error') setReturnError(search.get('message') || 'Connect failed');
    // Comes after the message was copied into state, as it is gone from the address from here on.
    // An outcome that is neither of the two is cleared without a word.
    changeSearch({ composio: null, message: null });
  }, [search, changeSearch]);

  const selectTab = (next: HubTab) => {
    setReturnError('');
    changeSearch({ tab: next });
  };

  return (
    <DashboardShell
      workspace={workspace}
      onSelectScope={(scope) => {
        // The key builds the hub anew for another workspace, but this error is held above it and
        // has to be cleared by hand.
        setReturnError('');
        selectScope(scope);
      }}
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
          <AwaitedWorkspace />
        )}
      </div>
    </DashboardShell>
  );
}
