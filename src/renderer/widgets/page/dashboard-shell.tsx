import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { useTabNav } from '../../api/tab-nav';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { registerScopeHandler } from '../../state/scope-handlers';
import { useWorkspaceScope, type WorkspaceScopeValue } from '../../state/use-workspace-scope';
import { NewTeamCard } from './create-team-card';

interface Props {
  workspace: WorkspaceScopeValue;
  /** In place of the workspace's own. */
  onSelectScope?: (scope: WorkspaceScope) => void;
  /** Where the window's "New session" leads from here. */
  createHref?: string;
  onCancelTeam?: () => void;
  /** Its height, for a screen that scrolls inside. */
  className?: string;
  /** What it holds may share out the height of the view, and scrolls as a whole where that is too little. */
  fills?: boolean;
  children: ReactNode;
}

/** Wraps every workspace screen and ties it to the window's workspace switcher, "New team" and "New session". */
export function DashboardShell(props: Props) {
  const { workspace, className, fills, children } = props;
  const { onSelectScope = workspace.selectScope, createHref = workspace.sessionCreateHref } = props;
  const { tabId } = useTabNav();
  const latest = useRef({ workspace, onSelectScope, createHref });
  useLayoutEffect(() => {
    latest.current = { workspace, onSelectScope, createHref };
  });
  useEffect(
    () =>
      registerScopeHandler(tabId, {
        onSelectScope: (scope) => latest.current.onSelectScope(scope),
        onNewTeam: () => latest.current.workspace.setCreatingOrg((creating) => !creating),
        get createHref() {
          return latest.current.createHref;
        },
      }),
    [tabId],
  );
  return (
    <div data-page={className ? undefined : 'flowing'} className={className ?? (fills ? 'h-full' : 'min-h-full')}>
      {children}
      <NewTeamCard workspace={workspace} onCancel={props.onCancelTeam} />
    </div>
  );
}

/** The same for the page of one record, which holds no workspace itself. A new team counts as a chosen one. */
export function RecordShell(props: Omit<Props, 'workspace'> & Required<Pick<Props, 'onSelectScope'>>) {
  const workspace = useWorkspaceScope(undefined, (team) => props.onSelectScope(team.id));
  return <DashboardShell workspace={workspace} {...props} />;
}
