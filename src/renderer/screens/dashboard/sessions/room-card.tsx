import { memo } from 'react';
import { Chip } from '../../../kit/chip';
import { cn } from '../../../lib/cn';
import { roomHref } from '../../../navigation/room-href';
import { Link } from '../../../navigation/router';
import { getTimeAgo, keyLabel, runtimeLabel, targetLabel } from '../labels';
import { prefetchHandlers } from './prefetch-room';
import { ArchiveButton, HarnessMarks, SessionName, SessionPeople, type SessionProps } from './session-parts';

export const RoomCard = memo(function RoomCard({ room, onArchive }: SessionProps) {
  const href = roomHref(room.id);
  const isLive = room.status === 'active';
  const chips = {
    runtime: runtimeLabel(room),
    keys: room.agentAuthModes.length > 0 && keyLabel(room),
    workspace: room.orgName,
    model: room.modelId,
  };
  return (
    <article
      data-session={room.id}
      className="flex flex-col rounded-lg border border-line bg-surface transition-colors duration-(--time-hover) hover:border-line-strong"
      {...prefetchHandlers(room.id)}
    >
      <header className="flex h-12 items-center gap-2 px-4">
        <Link href={href} className="min-w-0 flex-1 rounded-sm py-1">
          <SessionName room={room} />
        </Link>
        <span className={cn('flex items-center gap-1.5 text-xs', isLive ? 'text-success-text' : 'text-muted')}>
          <span aria-hidden className={cn('size-1.5 rounded-full', isLive ? 'bg-success' : 'bg-offline')} />
          {isLive ? 'Live' : 'Stopped'}
        </span>
        <ArchiveButton room={room} onArchive={onArchive} className="-mr-2" />
      </header>
      {/* The title is the stop for the keys. */}
      <Link href={href} tabIndex={-1} className="flex flex-1 flex-col gap-3 px-4 pb-4">
        <span className="flex flex-wrap gap-1.5">
          {Object.entries(chips).map(
            ([kind, label]) =>
              label && (
                <Chip key={kind} className="max-w-full">
                  <bdi className="truncate">{label}</bdi>
                </Chip>
              ),
          )}
        </span>
        <span className="truncate font-mono text-sm text-muted">{targetLabel(room)}</span>
        <span className="flex h-6 items-center gap-2 text-xs text-muted tabular-nums">
          <HarnessMarks backends={room.agentBackends} />
          {room.participantCount > 0 ? `${room.participantCount} online` : 'Empty'}
          {room.createdAt > 0 && <span className="ml-auto text-faint">{getTimeAgo(room.createdAt)}</span>}
        </span>
        <SessionPeople seats={room.seats} />
      </Link>
    </article>
  );
});
