/** What the rows and the cards of sessions share. */
import { Archive, Lock } from 'lucide-react';
import { useState } from 'react';
import { WAITS_FOR_APPROVAL } from '../../../../common/approval-modes';
import type { RoomListItem, RoomSeat } from '../../../../common/rooms';
import { IconButton } from '../../../kit/icon-button';
import { cn } from '../../../lib/cn';
import { backendShortLabel } from '../../../widgets/machines/agent-backends';
import { BackendMark, SeatFace } from '../faces';
import { firstName } from '../labels';

const MAX_PILLS = 4;

export interface SessionProps {
  room: RoomListItem;
  /** Asks the person first, and shows the outcome itself. */
  onArchive: (room: RoomListItem) => Promise<void>;
}

export const SessionName = ({ room }: { room: RoomListItem }) => (
  <span className="flex min-w-0 items-center gap-1.5 font-medium text-ink">
    {room.visibility === 'private' && (
      <Lock size={12} role="img" aria-label="Private" className="shrink-0 text-muted" />
    )}
    <bdi className="truncate">{room.name}</bdi>
  </span>
);

export function ArchiveButton({ room, onArchive, className }: SessionProps & { className?: string }) {
  const [isRunning, setRunning] = useState(false);
  if (!room.myCanManage || room.status === 'archived') return null;
  const archive = () => {
    if (isRunning) return;
    setRunning(true);
    void onArchive(room).finally(() => setRunning(false));
  };
  return (
    <IconButton
      size="sm"
      icon={Archive}
      label={`Archive ${room.name}`}
      tooltip=""
      title="Archive session"
      // Not `disabled`: the focus comes back here from the question.
      aria-disabled={isRunning}
      className={cn('relative aria-disabled:pointer-events-none aria-disabled:text-line-strong', className)}
      onClick={archive}
    />
  );
}

export function HarnessMarks({ backends }: { backends: string[] }) {
  const distinct = [...new Set(backends)];
  if (distinct.length === 0) return null;
  const label = distinct.map(backendShortLabel).join(', ');
  return (
    <span role="img" aria-label={label} title={label} className="relative flex shrink-0 -space-x-1.5">
      {distinct.map((backend) => (
        <BackendMark key={backend} backend={backend} size={12} />
      ))}
    </span>
  );
}

/** Who has an agent at work. */
export function SessionPeople({ seats, className }: { seats: RoomSeat[]; className?: string }) {
  const working = seats.filter((seat) => seat.working);
  if (working.length === 0) return null;
  return (
    <span className={cn('flex min-w-0 flex-wrap items-center gap-1.5', className)}>
      {working.slice(0, MAX_PILLS).map((seat) => {
        const name = firstName(seat.name);
        const shown = name || seat.agentLabel;
        const state = seat.waiting ? WAITS_FOR_APPROVAL.toLowerCase() : 'working';
        return (
          <span
            key={seat.agentId}
            title={[name, seat.agentLabel, `${backendShortLabel(seat.backend)} ${state}`].filter(Boolean).join(' · ')}
            className={cn(
              'relative flex max-w-40 min-w-18 items-center gap-1.5 rounded-full p-0.5 pr-2.5 text-sm font-medium',
              seat.waiting ? 'bg-warning-soft text-warning-text' : 'bg-success-soft text-success-text',
            )}
          >
            <SeatFace person={{ ...seat, name: shown }} size={32} />
            <BackendMark backend={seat.backend} size={15} className="size-5.5 border-0" />
            <bdi className="truncate">{shown}</bdi>
          </span>
        );
      })}
      {working.length > MAX_PILLS && (
        <span className="text-sm font-medium text-success-text">+{working.length - MAX_PILLS}</span>
      )}
    </span>
  );
}
