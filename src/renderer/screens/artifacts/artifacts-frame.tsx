import type { ReactNode } from 'react';
import { FullHeightColumn } from '../../kit/full-height-column';
import type { WorkspaceScopeValue } from '../../state/use-workspace-scope';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';

/** The workspace of an artifacts page: `teamId` is absent for the personal one, and `orgQuery` carries it in links. */
export function useArtifactsWorkspace() {
  const workspace = usePageWorkspace();
  const teamId = workspace.scope === 'personal' ? undefined : workspace.scope;
  return { workspace, teamId, orgQuery: teamId ? `?org=${encodeURIComponent(teamId)}` : '' };
}

/** A column of the tab's full height, in which the list or the editor scrolls. */
export function ArtifactsFrame({ workspace, children }: { workspace: WorkspaceScopeValue; children: ReactNode }) {
  return (
    <DashboardShell workspace={workspace}>
      <FullHeightColumn>{children}</FullHeightColumn>
    </DashboardShell>
  );
}
