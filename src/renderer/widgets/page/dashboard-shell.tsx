import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { useTabNav } from '../../api/tab-nav';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { registerScopeHandler } from '../../state/scope-handlers';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { NewTeamCard } from './create-team-card';

interface Props {
  onSelectScope: (scope: WorkspaceScope) => void;
  /** "New team" was chosen in the sidebar while this tab is the active one. */
  onNewTeam: () => void;
  /** Where the window's "New session" leads from here. */
  createHref?: string;
  /** Its height, for a screen that scrolls inside. */
  className?: string;
  /** What it holds may share out the height of the view, and scrolls as a whole where that is too little. */
  fills?: boolean;
  children: ReactNode;
}

/** Wraps every workspace screen and ties it to the window's workspace switcher and "New session". */
export function DashboardShell({ onSelectScope, onNewTeam, createHref, className, fills, children }: Props) {
  const { tabId } = useTabNav();
  const latest = useRef({ onSelectScope, onNewTeam, createHref });
  useLayoutEffect(() => {
    latest.current = { onSelectScope, onNewTeam, createHref };
  });
  useEffect(
    () =>
      registerScopeHandler(tabId, {
        onSelectScope: (scope) => latest.current.onSelectScope(scope),
        onNewTeam: () => latest.current.onNewTeam(),
        get createHref() {
          return latest.current.createHref;
        },
      }),
    [tabId],
  );
  return (
    <div data-page={className ? undefined : 'flowing'} className={className ?? (fills ? 'h-full' : 'min-h-full')}>
      {children}
    </div>
  );
}

/** The same for the page of one record, which holds no workspace itself. A new team counts as a chosen one. */
export function RecordShell({ children, ...rest }: Omit<Props, 'onNewTeam'>) {
  const workspace = useWorkspaceScope(undefined, (team) => rest.onSelectScope(team.id));
  return (
    <DashboardShell {...rest} onNewTeam={() => workspace.setCreatingOrg(true)}>
      {children}
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}
