import { PanelLeftClose, PanelLeftOpen } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { WorkerStatus } from '../../../common/desktop';
import type { Org } from '../../../common/workspaces';
import { desktop, MOD_KEY } from '../../api/platform';
import {
  isWorkspaceUnchosen,
  readSelectedWorkspace,
  WORKSPACE_CHANGE_EVENT,
  type WorkspaceScope,
  writeSelectedWorkspace,
} from '../../api/workspace-scope';
import { AgentMark } from '../../kit/brand/agent-mark';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import { listen } from '../../lib/listen';
import { usePoll } from '../../lib/on-view';
import { askHref } from '../../navigation/ask-href';
import { useShellActions } from '../../navigation/shell-actions';
import { useAuth } from '../../state/auth';
import { startNotifications, useNotifications } from '../../state/notifications';
import { clearOrgs, isLostTeam, noticeLostTeam, reloadOrgs, useOrgs } from '../../state/orgs-store';
import { broadcastScope, scopeHandlerFor } from '../../state/scope-handlers';
import { scopeOf } from '../../state/scope-of';
import { clearSessions, refreshSessions } from '../../state/sessions-store';
import { workerStatusLabel } from '../../state/worker-status';
import { UserMenu } from '../../widgets/account/user-menu';
import { NavButton } from './nav-button';
import { isAskPath, NAV_ITEMS, pageHref } from './nav-items';
import { ResizeHandle } from './resize-handle';
import { COLLAPSED_WIDTH } from './sidebar-state';
import { UpdateBanner } from './update-banner';
import { WorkspaceSwitcher } from './workspace-switcher';

const SESSIONS_POLL_MS = 10_000;
const ASK = { label: 'Ardix', icon: AgentMark };

const logFailure = (error: unknown) => console.error('[sidebar] load failed', error);

const loadSessions = (orgId: string, scope: WorkspaceScope) => refreshSessions(orgId, scope).catch(noticeLostTeam);

function select(scope: WorkspaceScope): void {
  writeSelectedWorkspace(scope);
  broadcastScope(scope);
}

/** The workspace that this window works in. */
function useSelectedScope(): [WorkspaceScope, (scope: WorkspaceScope) => void] {
  const [scope, setScope] = useState(() => scopeOf(readSelectedWorkspace()));
  const orgs = useOrgs();
  useEffect(() => listen(window, { [WORKSPACE_CHANGE_EVENT]: ({ detail }) => setScope(scopeOf(detail)) }), []);
  useEffect(() => {
    if (isLostTeam(scopeOf(readSelectedWorkspace()), orgs)) writeSelectedWorkspace('personal');
    // Whoever was invited came for that team, not for an empty workspace of their own.
    const joined = isWorkspaceUnchosen() && orgs.find(({ isPersonal, role }) => !isPersonal && role !== 'owner');
    if (joined) select(joined.id);
  }, [orgs]);
  return [scope, select];
}

/** Whose sessions a scope lists. */
const roomsOrgId = (scope: WorkspaceScope, orgs: Org[]): string =>
  scope === 'personal' ? (orgs.find((org) => org.isPersonal)?.id ?? 'personal') : scope;

/** Keeps what the frame knows of the signed-in person fresh: workspaces, notices and the workspace's sessions. */
function useLiveLists(userId: string | undefined, scope: WorkspaceScope): void {
  const orgs = useOrgs();
  const orgId = orgs.length > 0 ? roomsOrgId(scope, orgs) : null;

  useEffect(() => {
    if (!userId) return;
    const stop = startNotifications();
    return () => {
      stop();
      clearOrgs();
      clearSessions();
    };
  }, [userId]);

  // Asked until there is a first list: the server may come up after the window.
  usePoll(() => userId && !orgId && reloadOrgs(), SESSIONS_POLL_MS, userId);
  usePoll(() => orgId && loadSessions(orgId, scope), SESSIONS_POLL_MS, orgId);
  useEffect(
    () =>
      desktop.onWindowFocus(() => {
        reloadOrgs().catch(logFailure);
        if (orgId) loadSessions(orgId, scope).catch(logFailure);
      }),
    [orgId, scope],
  );
}

interface Props {
  /** Of the expanded sidebar. */
  width: number;
  collapsed: boolean;
  onResize: (width: number) => void;
  onToggle: () => void;
  activeTabId: string;
  activePathname: string;
  worker: WorkerStatus;
}

/** What belongs to its workspace can't turn to another: the page gives way to the list that it stands in. */
function listOf(pathname: string): string | undefined {
  // Leads on to the session used last there.
  if (pathname.startsWith('/room/')) return '/dashboard';
  if (/^\/docs\/./.test(pathname)) return '/artifacts';
  return /^\/skills\/(?!new$)./.test(pathname) ? '/skills' : undefined;
}

export function Sidebar({ width, collapsed, onResize, onToggle, activeTabId, activePathname, worker }: Props) {
  const { user } = useAuth();
  const { openPage } = useShellActions();
  const { unread } = useNotifications();
  const orgs = useOrgs();
  const [scope, selectScope] = useSelectedScope();
  useLiveLists(user?.id, scope);

  const chooseWorkspace = (next: WorkspaceScope) => {
    selectScope(next);
    const list = listOf(activePathname);
    if (list) openPage(list, { mode: 'current' });
  };
  const open = (href: string) => (newWindow: boolean) =>
    openPage(pageHref(href, activePathname), { mode: newWindow ? 'new' : 'current' });
  const newTeam = () => {
    const handler = scopeHandlerFor(activeTabId);
    if (handler) handler.onNewTeam();
    else openPage('/dashboard?newTeam=1', { mode: 'current' });
  };

  // Collapsed, icons and face stand in the middle. They get there as the edge does, and only sideways.
  const inset = 'transition-[padding] duration-(--time-sidebar)';
  const toggle = `${collapsed ? 'Expand' : 'Collapse'} sidebar`;
  return (
    <aside
      data-find-skip
      className="relative flex shrink-0 flex-col select-none transition-[width] duration-(--time-sidebar) has-[[role=separator]:active]:transition-none"
      style={{ width: collapsed ? COLLAPSED_WIDTH : width }}
    >
      <div
        className={cn('desktop-drag flex shrink-0 items-center justify-end gap-1 pb-2.5', inset, collapsed && 'px-3.5')}
      >
        {!collapsed && (
          <WorkspaceSwitcher
            scope={scope}
            orgs={orgs}
            userEmail={user?.email}
            onSelectScope={chooseWorkspace}
            onNewTeam={newTeam}
          />
        )}
        <IconButton
          icon={collapsed ? PanelLeftOpen : PanelLeftClose}
          label={toggle}
          tooltip={`${toggle} (${MOD_KEY}B)`}
          onClick={onToggle}
          className="desktop-no-drag"
        />
      </div>

      <nav
        aria-label="Pages"
        className={cn(
          // Scrolled to its place, the current page keeps clear of unread notices, which may come later.
          'flex min-h-0 flex-1 scroll-pb-10 flex-col gap-px overflow-x-hidden overflow-y-auto pb-2',
          inset,
          collapsed && 'px-3.5 [scrollbar-width:none]',
        )}
      >
        <NavButton
          item={ASK}
          collapsed={collapsed}
          active={isAskPath(activePathname)}
          className="mb-2.5"
          // From a conversation to a new one.
          onClick={open(isAskPath(activePathname) ? '/ask' : askHref(roomsOrgId(scope, orgs)))}
        />
        {NAV_ITEMS.map((item) => (
          <NavButton
            key={item.href}
            item={item}
            collapsed={collapsed}
            active={item.current(activePathname)}
            badge={item.href === '/machines' ? workerStatusLabel(worker) : undefined}
            count={item.href === '/notifications' ? unread : undefined}
            className={cn(
              item.endsGroup && 'mb-2.5',
              // In a low window its number would be out of sight. What it covers fades out around it.
              item.href === '/notifications' &&
                unread > 0 &&
                'sticky bottom-0 z-1 [container-type:scroll-state] before:absolute before:inset-0 [@container_scroll-state(stuck:bottom)]:before:shadow-[0_0_4px_11px_var(--color-frame)]',
            )}
            onClick={open(item.href)}
          />
        ))}
      </nav>

      <footer className={cn('flex shrink-0 flex-col gap-2 border-t border-line pt-2', inset, collapsed && 'px-2')}>
        {!collapsed && <UpdateBanner />}
        <UserMenu placement="above" showDetails={!collapsed} />
      </footer>
      {!collapsed && <ResizeHandle width={width} onResize={onResize} />}
    </aside>
  );
}
