import { memo } from 'react';
import { Label } from '../../../kit/label';
import { LongList } from '../../../kit/long-list';
import { cn } from '../../../lib/cn';
import { isEqual } from '../../../lib/keep-unchanged';
import { SeatFace } from '../faces';
import { type PulseFloor, type PulseMember, railMeta } from './pulse-floor';

const MAX_FACES = 8;

interface Props {
  floor: PulseFloor;
  /** Null for everyone. */
  selectedId: string | null;
  onSelect: (roomId: string | null) => void;
}

/** Every live session, to look at one of them alone. */
export function PulseRail({ floor: { clusters, stats }, selectedId, onSelect }: Props) {
  return (
    <aside aria-label="Sessions" className="shrink-0 @4xl:sticky @4xl:top-4 @4xl:w-56">
      <Label className="mb-2 block px-2.5">Sessions</Label>
      <LongList
        className="max-h-[calc(100vh-120px)]"
        count={clusters.length}
        rowKey={(index) => `${clusters[index]!.id}:${clusters[index]!.members.length > 0}`}
        rowHeight={(index) => (clusters[index]!.members.length > 0 ? 78 : 54)}
        header={
          <div className="h-13.5">
            <RailRow
              roomId={null}
              title="Everyone"
              meta={`${stats.people} people · ${stats.liveSessions} live`}
              active={selectedId === null}
              onSelect={onSelect}
            />
          </div>
        }
      >
        {(index) => {
          const cluster = clusters[index]!;
          return (
            <RailRow
              roomId={cluster.id}
              title={cluster.roomName}
              meta={railMeta(cluster)}
              needsYou={cluster.needsYou}
              members={cluster.members}
              active={cluster.id === selectedId}
              onSelect={onSelect}
            />
          );
        }}
      </LongList>
    </aside>
  );
}

interface RowProps extends Pick<Props, 'onSelect'> {
  roomId: string | null;
  title: string;
  meta: string;
  active: boolean;
  needsYou?: boolean;
  members?: PulseMember[];
}

const RailRow = memo(function RailRow({ roomId, title, meta, active, needsYou, members = [], onSelect }: RowProps) {
  return (
    <button
      type="button"
      aria-pressed={active}
      onClick={() => onSelect(roomId)}
      className={cn(
        'flex h-[calc(100%-2px)] w-full flex-col justify-center rounded-md px-2.5 text-left transition-colors duration-(--time-hover) focus-visible:-outline-offset-2',
        active ? 'bg-raised shadow-raised ring-1 ring-line ring-inset' : 'hover:bg-control',
      )}
    >
      <span className="flex w-full items-center gap-2">
        <bdi className="truncate font-medium text-ink">{title}</bdi>
        {needsYou && <span aria-hidden className="size-2 shrink-0 rounded-full bg-warning" />}
      </span>
      {members.length > 0 && (
        <span className="my-0.75 flex items-center gap-1.5">
          {members.slice(0, MAX_FACES).map((member) => (
            <span key={member.id} title={member.name} className="flex">
              <SeatFace
                person={member}
                size={18}
                className={member.working ? 'ring-[1.5px] ring-success' : 'opacity-50'}
              />
            </span>
          ))}
          {members.length > MAX_FACES && <span className="text-xs text-muted">+{members.length - MAX_FACES}</span>}
        </span>
      )}
      <span className="w-full truncate text-sm text-muted tabular-nums">{meta}</span>
    </button>
  );
}, isEqual);
