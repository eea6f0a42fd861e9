import { Building2, Check, ChevronDown, LayoutGrid, Plus, Search } from 'lucide-react';
import { type KeyboardEvent, useMemo, useState } from 'react';
import { plainLetters } from '../../../common/names';
import { askedIn, type RoomListItem } from '../../../common/rooms';
import { fetchRooms } from '../../api/rooms';
import { moveFocus } from '../../kit/arrow-keys';
import { Input } from '../../kit/input';
import { Label } from '../../kit/label';
import { LoadError } from '../../kit/load-error';
import { MenuItem, menuRowClass } from '../../kit/menu-item';
import { MenuLink } from '../../kit/menu-link';
import { PatternTile } from '../../kit/pattern-tile';
import { Popover, useClosePopover } from '../../kit/popover';
import { Spinner } from '../../kit/spinner';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { type Resource, useResource } from '../../lib/resource';
import { composeHref } from '../../navigation/compose-href';
import { roomHref } from '../../navigation/room-href';
import { useRouter } from '../../navigation/router';
import { sortByRecent } from '../../state/recent-teams';
import { useRoomContext } from '../context/room-context';
import { useOwnWorkspaceId } from '../spaces/team-nav';
import { SEARCH_THRESHOLD } from './panel-layout';
import { useTeamMenu } from './use-team-menu';

const PART = '-mx-1 mt-1 flex flex-col border-t border-line px-1 pt-1';
const NOTE = 'p-2 text-sm wrap-anywhere text-muted';

/** Names the open room, which people know as a team here, and leads to the workspace's other ones. */
export function TeamsSwitcher({ compact = false }: { compact?: boolean }) {
  const { roomId, roomInfo } = useRoomContext();
  const label = roomInfo?.name || 'Team';
  return (
    <Popover
      role="dialog"
      label="Team menu"
      className="max-h-[min(640px,var(--radix-popover-content-available-height))] w-75"
      trigger={
        <button
          type="button"
          title={`${label} — team menu`}
          aria-label={`${label} — team menu`}
          className={cn(
            'group flex h-8 items-center rounded-md transition-colors duration-(--time-hover) hover:bg-control',
            compact ? 'w-8 shrink-0 justify-center' : 'min-w-0 flex-1 gap-2 px-1.5',
          )}
        >
          <PatternTile seed={roomId} label={label} size={compact ? 24 : 26} radius={7} />
          {!compact && (
            <>
              <span className="truncate font-semibold text-ink">{label}</span>
              <ChevronDown
                size={14}
                className="shrink-0 text-muted transition-transform duration-(--time-turn) group-aria-expanded:rotate-180"
              />
            </>
          )}
        </button>
      }
    >
      <TeamMenu
        roomId={roomId}
        label={label}
        workspaceName={roomInfo?.orgName || (roomInfo?.orgId ? 'Workspace' : 'Personal')}
      />
    </Popover>
  );
}

const followArrows = (event: KeyboardEvent<HTMLElement>) => moveFocus(event, '[role=menuitem]', 'y');

function TeamMenu({ roomId, label, workspaceName }: { roomId: string; label: string; workspaceName: string }) {
  const { actions, memberCount } = useTeamMenu();
  const orgId = useOwnWorkspaceId();
  const teams = useResource(orgId ?? 'personal', (orgId) => fetchRooms({ orgId }));
  const working = teams.data?.find(({ id }) => id === roomId)?.workingAgents;
  const facts = [memberCount && counted(memberCount, 'member'), working && `${working} working`];
  return (
    <>
      <div className="flex items-center gap-2.5 p-2">
        <PatternTile seed={roomId} label={label} size={40} />
        <div className="min-w-0 text-xs text-muted">
          <p className="truncate text-base font-semibold text-ink">{label}</p>
          <p className="flex items-center gap-1">
            <Building2 size={12} className="shrink-0" />
            <span className="truncate">{workspaceName}</span>
          </p>
          <p>{facts.filter(Boolean).join(' · ')}</p>
        </div>
      </div>
      <div role="menu" aria-label="This team" onKeyDown={followArrows} className={PART}>
        {actions.map(({ key, label, ...action }) => (
          <MenuItem key={key} {...action}>
            {label}
          </MenuItem>
        ))}
      </div>
      <div className={PART}>
        <TeamList roomId={roomId} teams={teams} />
      </div>
      <div role="menu" aria-label="More" onKeyDown={followArrows} className={PART}>
        <MenuLink href={composeHref(orgId)} icon={Plus} about="A session in this workspace">
          New team
        </MenuLink>
        <MenuLink href={`/dashboard?all=1${orgId ? `&org=${encodeURIComponent(orgId)}` : ''}`} icon={LayoutGrid}>
          All teams
        </MenuLink>
      </div>
    </>
  );
}

const isArchived = ({ status }: RoomListItem) => status === 'archived';

function TeamList({
  roomId,
  teams: { data, error, loading, reload },
}: {
  roomId: string;
  teams: Resource<RoomListItem[]>;
}) {
  const { push } = useRouter();
  const close = useClosePopover();
  const [search, setSearch] = useState('');
  const all = useMemo(
    () => (data ? [...sortByRecent(data.filter((team) => !isArchived(team))), ...data.filter(isArchived)] : []),
    [data],
  );
  const wanted = plainLetters(search.trim());
  const shown = all.filter(({ name }) => plainLetters(name).includes(wanted));
  const pick = ({ id }: RoomListItem) => {
    close();
    if (id !== roomId) push(roomHref(id));
  };
  return (
    <>
      <Label className="flex justify-between px-2 py-1">
        Teams {all.length > 0 && <span className="tabular-nums">{all.length}</span>}
      </Label>
      {all.length > SEARCH_THRESHOLD && (
        <div className="relative m-1">
          <Search size={14} className="absolute top-2.25 left-2.5 text-muted" />
          <Input
            autoFocus
            aria-label="Find a team"
            placeholder="Find a team"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            onKeyDown={(event) => {
              if (event.key !== 'Enter' || event.nativeEvent.isComposing || !shown[0]) return;
              // The key must not press the menu's button, which takes the focus back.
              event.preventDefault();
              pick(shown[0]);
            }}
            className="pl-8"
          />
        </div>
      )}
      {error && <LoadError message={error} onRetry={reload} />}
      {loading && <Spinner className="p-2 text-sm">Loading teams…</Spinner>}
      {data && shown.length === 0 && (
        <p className={NOTE}>
          {all.length > 0 ? `No team matches “${search.trim()}”.` : 'No teams in this workspace yet.'}
        </p>
      )}
      <nav aria-label="Switch team" className="max-h-[min(264px,40vh)] overflow-y-auto">
        {shown.map((team) => (
          <TeamRow key={team.id} team={team} isCurrent={team.id === roomId} onPick={() => pick(team)} />
        ))}
      </nav>
    </>
  );
}

const WITH = { question: 'asking a question', plan: 'with a plan to approve' };

function TeamRow({ team, isCurrent, onPick }: { team: RoomListItem; isCurrent: boolean; onPick: () => void }) {
  const { id, name, workingAgents, pendingApprovals } = team;
  const asked = askedIn(team);
  const [count, state, tone, dot] =
    pendingApprovals > 0
      ? [pendingApprovals, 'waiting for approval', 'text-warning-text', 'bg-warning']
      : asked.count > 0
        ? [asked.count, WITH[asked.what], 'text-warning-text', 'bg-warning']
        : [workingAgents, 'working', 'text-success-text', 'animate-live bg-success'];
  return (
    <button
      type="button"
      aria-current={isCurrent ? 'page' : undefined}
      onClick={onPick}
      className={cn(menuRowClass, '[content-visibility:auto]', isArchived(team) && 'dimmed')}
    >
      <PatternTile seed={id} label={name} size={22} radius={6} />
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {isArchived(team) && <span className="text-xs text-muted">Archived</span>}
      {!isCurrent && count > 0 && (
        <span title={`${count} ${state}`} className={cn('flex items-center gap-1 text-xs tabular-nums', tone)}>
          <span className={cn('size-1.5 rounded-full', dot)} />
          {count}
        </span>
      )}
      {isCurrent && (
        <span className="flex size-4 items-center justify-center rounded-full bg-inverse text-on-inverse">
          <Check size={10} strokeWidth={3} />
        </span>
      )}
    </button>
  );
}
