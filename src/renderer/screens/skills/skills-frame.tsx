import type { ReactNode } from 'react';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { usePageWorkspace } from '../../widgets/page/use-page-workspace';

/** Ties a skill page to the window's workspace, which it hands to its children: "personal" or a team's id. */
export function SkillsFrame({ children }: { children: (org: string) => ReactNode }) {
  const workspace = usePageWorkspace();
  return <DashboardShell workspace={workspace}>{children(workspace.scope)}</DashboardShell>;
}
