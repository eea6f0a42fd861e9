import { type ReactNode, useEffect } from 'react';
import { reloadOrgs } from '../../state/orgs-store';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';

/** Ties a skill page to the window's workspace, which it hands to its children: "personal" or a team's id. */
export function SkillsFrame({ children }: { children: (org: string) => ReactNode }) {
  const workspace = usePageWorkspace();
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
