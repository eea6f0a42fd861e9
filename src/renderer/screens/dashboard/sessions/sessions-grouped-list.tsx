import { Archive } from 'lucide-react';
import { memo } from 'react';
import { askedIn, type RoomListItem } from '../../../../common/rooms';
import { cardRowClass, LIST_ROW_CLASS } from '../../../kit/card-row';
import { FOLD_HEADING_HEIGHT, FoldHeading } from '../../../kit/fold-heading';
import { type CardPlace, GroupedRows } from '../../../kit/grouped-rows';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { formatDate } from '../../../lib/format-date';
import { roomHref } from '../../../navigation/room-href';
import { Link } from '../../../navigation/router';
import { SeatFace } from '../faces';
import { runtimeLabel } from '../labels';
import { prefetchHandlers } from './prefetch-room';
import { SESSION_GROUP_LABEL, SESSION_GROUP_ORDER, type SessionGroup, sessionGroupOf } from './room-list';
import { ArchiveButton, HarnessMarks, SessionName, SessionPeople, type SessionProps } from './session-parts';

const MAX_FACES = 3;

function neededFrom(room: RoomListItem): string {
  if (room.pendingApprovals > 0) return counted(room.pendingApprovals, 'approval');
  const { count, what } = askedIn(room);
  return counted(count, what);
}

const GROUPS: Record<SessionGroup, { dot: string; tone: string; status: (room: RoomListItem) => string }> = {
  needs: { dot: 'bg-warning', tone: 'text-warning-text', status: neededFrom },
  working: { dot: 'bg-success', tone: 'text-success-text', status: (room) => `${room.workingAgents} working` },
  idle: { dot: 'bg-offline', tone: 'text-faint', status: () => 'Idle' },
  archived: { dot: 'border border-line-strong', tone: 'text-faint', status: () => 'Archived' },
};

const idOf = ({ id }: RoomListItem) => id;

const FOLDED_AT_FIRST: SessionGroup[] = ['archived'];

interface Props extends Pick<SessionProps, 'onArchive'> {
  rooms: RoomListItem[];
}

/** The sessions by what they need: a person, nothing while they work, or nothing at all. */
export const SessionsGroupedList = ({ rooms, onArchive }: Props) => (
  <div className="-mt-4">
    <GroupedRows
      items={rooms}
      idOf={idOf}
      groups={SESSION_GROUP_ORDER}
      groupOf={sessionGroupOf}
      foldedAtFirst={FOLDED_AT_FIRST}
      heading={(group, count, fold) => (
        <FoldHeading
          {...fold}
          label={SESSION_GROUP_LABEL[group]}
          count={count}
          glyph={group === 'archived' ? <ArchivedGlyph /> : <StatusGlyph group={group} />}
        />
      )}
      headingHeight={FOLD_HEADING_HEIGHT}
      drawnAtOnce={8}
    >
      {(room, place, group) => <SessionRow room={room} group={group} {...place} onArchive={onArchive} />}
    </GroupedRows>
  </div>
);

const ArchivedGlyph = () => <Archive size={14} className="text-faint" />;

const StatusGlyph = ({ group }: { group: SessionGroup }) => (
  <span aria-hidden className={cn('mx-1 size-2 shrink-0 rounded-full', GROUPS[group].dot)} />
);

interface RowProps extends SessionProps, CardPlace {
  group: SessionGroup;
}

const SessionRow = memo(function SessionRow({ room, group, isFirst, isLast, onArchive }: RowProps) {
  const meta = [runtimeLabel(room), room.orgName, room.createdAt && formatDate(room.createdAt)].filter(Boolean);
  const { tone, status } = GROUPS[group];
  return (
    <div
      data-session={room.id}
      className={cn('group relative', cardRowClass(isFirst, isLast))}
      {...prefetchHandlers(room.id)}
    >
      <Link href={roomHref(room.id)} className={cn(LIST_ROW_CLASS, 'pr-12 group-hover:bg-control/50')}>
        <StatusGlyph group={group} />
        <span className="min-w-36 flex-1">
          <SessionName room={room} />
          <span className="block truncate text-sm text-muted">{meta.join(' · ')}</span>
        </span>
        <SessionPeople seats={room.seats} className="h-9 justify-end overflow-hidden @max-xl:hidden" />
        <span className="flex shrink-0 justify-end @max-2xl:hidden">
          <HarnessMarks backends={room.agentBackends} />
        </span>
        <MemberStack room={room} />
        <span className={cn('w-20 shrink-0 text-right text-sm tabular-nums', tone)}>{status(room)}</span>
      </Link>
      <ArchiveButton
        room={room}
        onArchive={onArchive}
        className="absolute top-3.5 right-2 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      />
    </div>
  );
});

function MemberStack({ room: { memberPreview, memberCount } }: { room: RoomListItem }) {
  const faces = memberPreview.slice(0, MAX_FACES);
  return (
    <span className="flex min-w-22 shrink-0 justify-end @max-3xl:hidden">
      {faces.length > 0 && (
        <span role="img" aria-label={counted(memberCount, 'person', 'people')} className="flex items-center">
          {faces.map((member) => (
            <SeatFace key={member.userId} person={member} size={24} className="ring-2 ring-surface not-first:-ml-1.5" />
          ))}
          {memberCount > faces.length && (
            <span className="ml-1.5 text-xs text-muted tabular-nums">+{memberCount - faces.length}</span>
          )}
        </span>
      )}
    </span>
  );
}
