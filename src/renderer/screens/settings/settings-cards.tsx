/*
 * Picks the cards for the open settings tab and hands them the workspace they act on. The keys and
 * GitHub tabs share one fetched overview, and their changes are written back into it, so moving
 * between those two tabs keeps the result. The other tabs get just ids or a role, or nothing at
 * all.
 */
import type { ReactNode } from 'react';
import type { WorkspaceOverview } from '../../../common/api/keys';
import { fetchWorkspaceOverview } from '../../api/github';
import { LoadError } from '../../kit/load-error';
import { Skeleton } from '../../kit/skeleton';
import { useRefreshed } from '../../lib/use-refreshed';
import type { WorkspaceScopeValue } from '../../state/use-workspace-scope';
import { canManageOrg } from '../../state/workspace-roles';
import { ProfileEditCard } from '../../widgets/account/profile-edit-card';
import { VoiceApprovalCard } from '../../widgets/account/voice-approval-card';
import { CloudSandboxCard } from './cloud-sandbox-card';
import { GithubConnectCard } from './github-connect-card';
import { IssuePickupCard } from './issue-pickup-card';
import { PlanSignInCard } from './keys/plan-sign-in-card';
import { WorkspaceKeysCard } from './keys/workspace-keys-card';
import type { SettingsTab } from './settings-tabs';
import { OrgTeamSettings } from './team/org-team-settings';
import { PlanUsageCard } from './usage/plan-usage-card';
import { TokenUsageCard } from './usage/token-usage-card';

interface Props {
  tab: SettingsTab;
  workspace: WorkspaceScopeValue;
  userId: string;
}

export function SettingsCards({ tab, workspace: { scope, orgId, activeOrg, setOrgs }, userId }: Props) {
  // It also says what the person may change.
  const overview = useRefreshed(scope, () => fetchWorkspaceOverview({ orgId }), activeOrg?.role);
  // The three checks are independent, so an error can stand above cards whose data is still held.
  const withOverview = (cards: (data: WorkspaceOverview) => ReactNode) => (
    <>
      {overview.error && <LoadError message={overview.error} onRetry={overview.reload} />}
      {overview.loading && <Skeleton className="h-64 rounded-lg" />}
      {overview.data && cards(overview.data)}
    </>
  );

  // A tab id without a case here returns undefined, which leaves the column empty, so a new tab
  // needs its own case.
  const openTab = () => {
    switch (tab) {
      case 'general':
      case 'members':
        return (
          <OrgTeamSettings
            view={tab}
            orgId={scope}
            userId={userId}
            onOrgChange={(org) => setOrgs((orgs) => orgs.map((held) => (held.id === org.id ? org : held)))}
          />
        );
      case 'keys':
        // The change arrives as a function and is applied to the keys held at that moment. Two
        // saves that overlap therefore build on one another, where a ready-made list would bring
        // back the older state of the other key.
        return withOverview(({ keys }) => (
          <>
            <WorkspaceKeysCard
              orgId={scope}
              keys={keys}
              onChange={(change) => overview.update((data) => data && { ...data, keys: change(data.keys) })}
            />
            <PlanSignInCard />
          </>
        ));
      case 'github':
        // The status replaces just the GitHub part of the overview and leaves the keys as they
        // are.
        return withOverview(({ github }) => (
          <GithubConnectCard
            orgId={orgId}
            status={github}
            onChange={(status) => overview.update((data) => data && { ...data, github: status })}
            onReturn={overview.reload}
          />
        ));
      case 'cloud':
        return <CloudSandboxCard orgId={orgId} />;
      case 'usage':
        return (
          <>
            <TokenUsageCard orgId={orgId} />
            <PlanUsageCard orgId={orgId} />
          </>
        );
      case 'automation':
        // The key starts the card afresh for another scope. Without an active organisation the
        // person may manage; otherwise the role decides.
        return <IssuePickupCard key={scope} orgId={orgId} canManage={!activeOrg || canManageOrg(activeOrg.role)} />;
      case 'profile':
        return <ProfileEditCard />;
      case 'notifications':
        return <VoiceApprovalCard />;
    }
  };
  // General and Members render the same component, so without this key React would carry its state
  // from one tab to the other.
  return (
    <div key={tab} data-whole className="flex flex-col gap-4">
      {openTab()}
    </div>
  );
}
