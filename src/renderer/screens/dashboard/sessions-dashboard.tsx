import { Layers, LayoutGrid, List, Plus, X } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import type { RoomListItem } from '../../../common/rooms';
import { desktop } from '../../api/platform';
import { archiveRoom, fetchRoom } from '../../api/rooms';
import { Banner } from '../../kit/banner';
import { Button } from '../../kit/button';
import { EmptyState } from '../../kit/empty-state';
import { IconButton } from '../../kit/icon-button';
import { LoadError } from '../../kit/load-error';
import { LoadingText } from '../../kit/loading-text';
import { PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageGrid } from '../../kit/page-grid';
import { PageHeader } from '../../kit/page-header';
import { Segmented } from '../../kit/segmented';
import { Skeleton } from '../../kit/skeleton';
import { useConfirm } from '../../kit/use-confirm';
import { counted } from '../../lib/counted';
import { readStored, writeStored } from '../../lib/page-storage';
import type { Resource } from '../../lib/resource';
import { useAction, useActions } from '../../lib/use-action';
import { roomHref } from '../../navigation/room-href';
import { useRouter } from '../../navigation/router';
import { isInSpace } from '../../room/spaces/unread';
import { noteOpenedByItself } from '../../state/opened-by-itself';
import { pickTeam } from '../../state/recent-teams';
import { useSessions } from '../../state/sessions-store';
import { LeftInList } from '../../widgets/drafts/left-in-list';
import { DashboardShell } from '../../widgets/page/dashboard-shell';
import { removeBoardRoomId } from './board-storage';
import { SessionComposeModal } from './session-compose-modal';
import { JoinableTeams } from './sessions/joinable-teams';
import { RoomCard } from './sessions/room-card';
import { SessionsGroupedList } from './sessions/sessions-grouped-list';
import { useDashboardAddress } from './sessions/use-dashboard-address';
import { useSessionList } from './sessions/use-session-list';
import { isRemembered } from './use-listed-rooms';

type Sessions = Resource<RoomListItem[]>;
type View = 'list' | 'grid';

const VIEW_KEY = 'plove:dashboardSessionsView';
const VIEWS = [
  { value: 'list', label: 'List', title: 'List view', icon: List },
  { value: 'grid', label: 'Grid', title: 'Grid view', icon: LayoutGrid },
] as const;

/** The home of every tab: it goes on to the session used last, unless it is asked to show the workspace's sessions. */
export function SessionsDashboard() {
  const address = useDashboardAddress();
  const { workspace, composing } = address;
  const { scope, activeOrg } = workspace;
  const sessions = useSessionList(scope);
  const workspaceName = activeOrg?.isPersonal ? 'Personal' : activeOrg?.name;

  const { replace } = useRouter();
  const opensByItself = !address.staysOnList && !workspace.creatingOrg;
  const lastUsedId = opensByItself && pickTeam((sessions.data ?? []).filter(({ status }) => status !== 'archived'))?.id;
  // What this computer remembers may have been archived by somebody since. Then the frame's list lacks it.
  const frame = useSessions();
  const isInDoubt =
    Boolean(lastUsedId) &&
    !sessions.error &&
    isRemembered(sessions.data!) &&
    frame.orgId === workspace.orgId &&
    frame.rooms.length > 0 &&
    !frame.rooms.some(({ id }) => id === lastUsedId);
  const opensId = !isInDoubt && lastUsedId;
  const { peerId } = address;
  useEffect(() => {
    if (!opensId) return;
    noteOpenedByItself(roomHref(opensId));
    replace(roomHref(opensId) + (peerId ? `?dm=${encodeURIComponent(peerId)}` : ''));
  }, [opensId, peerId, replace]);

  return (
    <DashboardShell workspace={workspace} onSelectScope={address.select} onCancelTeam={address.cancelTeam}>
      <div aria-hidden={composing || undefined} className={PAGE_COLUMN_CLASS}>
        {lastUsedId || (opensByItself && sessions.loading) ? (
          <SessionsShellSkeleton />
        ) : (
          <SessionsDashboardBody address={address} sessions={sessions} workspaceName={workspaceName} />
        )}
      </div>
      {composing && (
        <SessionComposeModal
          startingWorkspace={scope}
          workspaceName={workspaceName ?? (scope === 'personal' ? 'Personal' : 'Workspace')}
          onClose={address.cancelCompose}
        />
      )}
    </DashboardShell>
  );
}

function subtitleOf({ data: rooms, loading }: Sessions, workspaceName: string | undefined): ReactNode {
  if (!rooms) return loading ? <LoadingText>Loading rooms…</LoadingText> : workspaceName;
  if (rooms.length === 0) {
    return workspaceName ? `No rooms in ${workspaceName} yet` : 'Your personal multiplayer agent rooms';
  }
  const live = rooms.filter(({ status }) => status === 'active').length;
  return counted(rooms.length, 'session') + (live > 0 ? ` · ${live} live` : '');
}

function useArchive(update: Sessions['update'], setNotice: (notice: string) => void) {
  const { ask } = useConfirm();
  const { run, error, setError } = useActions();
  const archive = useCallback(
    async ({ id, name }: RoomListItem) => {
      const yes = await ask({
        title: `Archive “${name || 'this session'}”?`,
        text: 'It will be stopped if still live and removed from everyone’s sessions list.',
        action: 'Archive',
        danger: true,
      });
      if (!yes) return;
      await run(id, 'Failed to archive session', async () => {
        await archiveRoom(id);
        update((rooms) => rooms?.filter((room) => room.id !== id) ?? null);
        removeBoardRoomId(id);
        setNotice('Session archived');
      });
    },
    [ask, run, update, setNotice],
  );
  return { run: archive, error, clearError: () => setError('') };
}

interface BodyProps {
  address: ReturnType<typeof useDashboardAddress>;
  sessions: Sessions;
  workspaceName?: string;
}

function SessionsDashboardBody({ address, sessions, workspaceName }: BodyProps) {
  const { notice, setNotice, compose } = address;
  const archive = useArchive(sessions.update, setNotice);
  const [view, setView] = useState<View>(() => (readStored(VIEW_KEY) === 'grid' ? 'grid' : 'list'));
  const chooseView = (next: View) => {
    setView(next);
    writeStored(VIEW_KEY, next);
  };
  const rooms = sessions.data ?? [];
  return (
    <>
      {/* They stay in view: a session may be archived far down the list. */}
      <div className="sticky top-2 z-10 mb-4 flex flex-col gap-2 rounded-md bg-page empty:hidden">
        <Notice tone="info" text={notice} label="Dismiss notice" onDismiss={() => setNotice('')} />
        <Notice tone="danger" text={archive.error} label="Dismiss archive error" onDismiss={archive.clearError} />
      </div>
      <PageHeader
        title="Teams"
        description={subtitleOf(sessions, workspaceName)}
        actions={
          <>
            <Segmented label="Session view" options={VIEWS} value={view} onChange={chooseView} />
            <Button variant="primary" icon={Plus} onClick={compose}>
              New session
            </Button>
          </>
        }
      />
      <JoinableTeams
        onJoined={(team) => {
          address.select(team.id);
          setNotice(`Joined team “${team.name}”`);
        }}
      />
      {sessions.error && <LoadError className="mb-4" message={sessions.error} onRetry={sessions.reload} />}
      {address.peerId && sessions.data && (
        <Banner tone="info" className="mb-4">
          Direct messages are read in a session. Open or create one.
        </Banner>
      )}
      <LeftInList kind="room" listed={sessions.data} ask={(id) => fetchRoom(id)} isMarkdown={isInSpace} />
      {sessions.loading && <Placeholders view={view} />}
      {sessions.data?.length === 0 && !sessions.error && (
        <>
          <EmptyState icon={Layers} title="No sessions" action={<Button onClick={compose}>Create session</Button>} />
          {desktop.launch.hasLeftOwnServer && <LeftServer />}
        </>
      )}
      {rooms.length > 0 && view === 'list' && <SessionsGroupedList rooms={rooms} onArchive={archive.run} />}
      {rooms.length > 0 && view === 'grid' && (
        <PageGrid items={rooms} minWidth={260} maxColumns={3} itemHeight={190} drawnAtOnce={2}>
          {(room) => <RoomCard key={room.id} room={room} onArchive={archive.run} />}
        </PageGrid>
      )}
    </>
  );
}

/** The same name and address stand on both servers, so it would look as if everything were gone. */
function LeftServer() {
  const { run, pending, error } = useAction();
  const leave = (
    <Button size="sm" busy={pending} onClick={() => run(desktop.switchToOwnServer)}>
      Go back there
    </Button>
  );
  return (
    <Banner tone="info" className="mt-4" action={leave}>
      {error ||
        `This is ${new URL(desktop.launch.serverUrl).host}. What you made before is still on this computer’s own server.`}
    </Banner>
  );
}

function Notice(props: { tone: 'info' | 'danger'; text: string; label: string; onDismiss: () => void }) {
  const { tone, text, label, onDismiss } = props;
  if (!text) return null;
  return (
    <Banner
      tone={tone}
      action={<IconButton size="sm" icon={X} label={label} tooltip="Dismiss" className="-my-1" onClick={onDismiss} />}
    >
      <span className="line-clamp-4">{text}</span>
    </Banner>
  );
}

const Placeholders = ({ view }: { view: View }) => (
  <div className={view === 'grid' ? 'grid gap-3 @xl:grid-cols-2 @4xl:grid-cols-3' : 'grid gap-px'}>
    {(view === 'grid' ? [1, 2, 3] : [1, 2, 3, 4, 5]).map((place) => (
      <Skeleton key={place} className={view === 'grid' ? 'h-40 rounded-lg' : 'h-14'} />
    ))}
  </div>
);

const SessionsShellSkeleton = () => (
  <>
    <PageHeader
      title="Teams"
      description={<span aria-hidden className="inline-block h-3 w-32 animate-wait rounded-md bg-control" />}
      actions={
        <>
          <Skeleton className="h-7 w-30" />
          <Skeleton className="h-8 w-30" />
        </>
      }
    />
    <Placeholders view="list" />
  </>
);
