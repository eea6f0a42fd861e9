import { Layers, Plus, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { query } from '../../api/request';
import { useSearchParams } from '../../api/tab-nav';
import type { WorkspaceScope } from '../../api/workspace-scope';
import { Badge } from '../../kit/badge';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { EmptyState } from '../../kit/empty-state';
import { IconButton } from '../../kit/icon-button';
import { LoadError } from '../../kit/load-error';
import { PageHeader } from '../../kit/page-header';
import { Skeleton } from '../../kit/skeleton';
import { timeAgo } from '../../lib/time-ago';
import { composeHref } from '../../navigation/compose-href';
import { Link, useRouter } from '../../navigation/router';
import { useWorkspaceScope } from '../../state/use-workspace-scope';
import { NewTeamCard } from '../../widgets/page/create-team-card';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { SessionComposeModal } from './session-compose-modal';
import { type ListedSession, useSessionList } from './use-session-list';

const dashboardHref = (scope: WorkspaceScope): string =>
  `/dashboard${query({ org: scope === 'personal' ? null : scope })}`;

/** The workspace's sessions, and the way to a new one. */
export function SessionsDashboard() {
  const search = useSearchParams();
  const router = useRouter();
  const workspace = useWorkspaceScope(search.get('org') ?? undefined);
  const { scope, selectScope, activeOrg } = workspace;
  const rooms = useSessionList(scope);
  const composing = search.get('compose') === '1';
  // Why a session was left. The address would tell it again after the next start.
  const givenNotice = search.get('notice');
  const [notice, setNotice] = useState(givenNotice);
  if (givenNotice && givenNotice !== notice) setNotice(givenNotice);
  useEffect(() => {
    if (givenNotice) router.replace(dashboardHref(scope));
  }, [givenNotice, scope, router]);

  const select = (next: string) => {
    selectScope(next);
    router.replace(dashboardHref(next));
  };

  // The address asks once; the card then belongs to the screen.
  const asksForTeam = search.get('newTeam') === '1';
  const { setCreatingOrg } = workspace;
  useEffect(() => {
    if (!asksForTeam) return;
    setCreatingOrg(true);
    router.replace(dashboardHref(scope));
  }, [asksForTeam, scope, router, setCreatingOrg]);

  const active = (rooms.data ?? []).filter((room) => room.status !== 'archived');
  const newSession = (
    <Button variant="primary" icon={Plus} onClick={() => router.push(composeHref(scope))}>
      New session
    </Button>
  );
  return (
    <DashboardShell onSelectScope={select} onNewTeam={() => setCreatingOrg(true)} createHref={composeHref(scope)}>
      <div className="mx-auto max-w-[1040px] px-5 pt-8 pb-8 @3xl:px-8">
        <PageHeader
          title="Teams"
          description={activeOrg && !activeOrg.isPersonal ? activeOrg.name : 'Your own sessions'}
          actions={newSession}
        />
        {notice && (
          <Banner
            tone="info"
            className="mb-4"
            action={
              <IconButton size="sm" icon={X} label="Dismiss notice" className="-my-1" onClick={() => setNotice(null)} />
            }
          >
            {notice}
          </Banner>
        )}
        {rooms.error && (
          <div className="mb-4">
            <LoadError message={rooms.error} onRetry={rooms.reload} />
          </div>
        )}
        {rooms.loading && <Skeleton className="h-42 rounded-lg" />}
        {rooms.data && active.length === 0 && (
          <EmptyState icon={Layers} title="No sessions yet. Start one and add your first agent." action={newSession} />
        )}
        {active.length > 0 && (
          <ul className="divide-y divide-line overflow-hidden rounded-lg border border-line bg-surface">
            {active.map((room) => (
              <SessionRow key={room.id} room={room} />
            ))}
          </ul>
        )}
      </div>
      {composing && (
        <SessionComposeModal
          startingWorkspace={scope === 'personal' ? undefined : scope}
          workspaceName={activeOrg?.name ?? (scope === 'personal' ? 'Personal' : 'Workspace')}
          onClose={() => router.replace(dashboardHref(scope))}
        />
      )}
      <NewTeamCard workspace={workspace} />
    </DashboardShell>
  );
}

function SessionRow({ room }: { room: ListedSession }) {
  const { seats, pendingApprovals, workingAgents } = { seats: null, pendingApprovals: 0, workingAgents: 0, ...room };
  const agents = seats && (seats.map((seat) => seat.agentLabel).join(', ') || 'No agents yet');
  return (
    <li className="[contain-intrinsic-size:auto_56px] [content-visibility:auto]">
      <Link
        href={`/room/${room.id}`}
        className="flex h-14 items-center gap-3 px-4 transition-colors duration-(--time-hover) hover:bg-control/50"
      >
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium text-ink">{room.name}</span>
          {agents && <span className="block truncate text-sm text-muted">{agents}</span>}
        </span>
        {pendingApprovals > 0 && <Badge tone="warning">Needs approval</Badge>}
        {workingAgents > 0 && <Badge tone="success">{workingAgents} working</Badge>}
        <span className="w-16 shrink-0 text-right text-xs text-faint tabular-nums">{timeAgo(room.createdAt)}</span>
      </Link>
    </li>
  );
}
