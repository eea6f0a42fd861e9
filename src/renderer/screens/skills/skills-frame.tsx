import { type ReactNode, useEffect } from 'react';
import { useSearchParams } from '../../api/tab-nav';
import { reloadOrgs } from '../../state/orgs-store';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';

/** Ties a skill page to the window's workspace, which it hands to its children: "personal" or a team's id. */
export function SkillsFrame({ children }: { children: (org: string) => ReactNode }) {
  const workspace = useWorkspaceScope(useSearchParams().get('org') ?? undefined);
  useEffect(() => {
    reloadOrgs().catch((error) => console.error('[skills] workspaces failed', error));
  }, []);
  return (
    <DashboardShell
      onSelectScope={workspace.selectScope}
      onNewTeam={() => workspace.setCreatingOrg((isOpen) => !isOpen)}
      createHref={workspace.sessionCreateHref}
    >
      {children(workspace.scope)}
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
