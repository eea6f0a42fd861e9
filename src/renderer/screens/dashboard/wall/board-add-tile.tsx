import { Plus } from 'lucide-react';
import { useState } from 'react';
import { readSelectedWorkspace } from '../../../api/workspace-scope';
import { Button } from '../../../kit/button';
import { Dialog } from '../../../kit/dialog';
import { LoadError } from '../../../kit/load-error';
import { LongList } from '../../../kit/long-list';
import { MAX_BOARD_ROOMS } from '../board-storage';
import { useListedRooms } from '../use-listed-rooms';

interface Props {
  pinnedIds: string[];
  onAdd: (roomId: string) => void;
  /** "empty" is the large one in the middle of an empty Wall. */
  variant?: 'header' | 'empty';
}

/** The button that pins a session, with its dialog. */
export function BoardAddTile({ pinnedIds, onAdd, variant = 'header' }: Props) {
  const [open, setOpen] = useState(false);
  const isFull = pinnedIds.length >= MAX_BOARD_ROOMS;
  const add = (roomId: string) => {
    setOpen(false);
    onAdd(roomId);
  };
  return (
    <>
      {variant === 'header' ? (
        // A disabled button gets no pointer, and so shows no title of its own.
        <span className="flex" title={isFull ? `Wall is full (${MAX_BOARD_ROOMS})` : 'Add session to wall'}>
          <Button size="sm" icon={Plus} disabled={isFull} onClick={() => setOpen(true)}>
            Add session
          </Button>
        </span>
      ) : (
        <button
          type="button"
          onClick={() => setOpen(true)}
          className="m-auto flex w-80 animate-rise flex-col items-center rounded-xl border border-dashed border-line-strong py-12 transition-colors duration-(--time-hover) hover:bg-control/50"
        >
          <Plus size={20} strokeWidth={2} className="mb-2 text-muted" />
          <span className="font-medium text-ink">Add session</span>
          <span className="text-sm text-muted">Pin a room to the wall</span>
        </button>
      )}
      <Dialog open={open} onClose={() => setOpen(false)} title="Add to wall" label="Add session to wall">
        <UnpinnedSessions pinnedIds={pinnedIds} onAdd={add} />
      </Dialog>
    </>
  );
}

function UnpinnedSessions({ pinnedIds, onAdd }: Props) {
  const [scope] = useState(readSelectedWorkspace);
  const { data, error, loading, reload } = useListedRooms(scope);
  const rooms = (data ?? []).filter(({ id }) => !pinnedIds.includes(id));
  return (
    <div className="flex flex-col gap-2">
      {error && <LoadError message={error} onRetry={reload} />}
      {rooms.length === 0 && !error && (
        <p className="py-4 text-muted">{loading ? 'Loading sessions…' : 'No other sessions in this workspace.'}</p>
      )}
      <LongList
        className="-mx-2 max-h-[55vh]"
        count={rooms.length}
        rowHeight={() => 48}
        rowKey={(index) => rooms[index]!.id}
      >
        {(index) => {
          const { id, name, status, participantCount } = rooms[index]!;
          return (
            <button
              type="button"
              onClick={() => onAdd(id)}
              className="flex size-full flex-col items-start justify-center rounded-md px-2 transition-colors duration-(--time-hover) hover:bg-control focus-visible:-outline-offset-2"
            >
              <bdi className="max-w-full truncate font-medium text-ink">{name}</bdi>
              <span className="text-sm text-muted">
                {status === 'active' ? 'Live' : 'Stopped'}
                {participantCount > 0 && ` · ${participantCount} online`}
              </span>
            </button>
          );
        }}
      </LongList>
    </div>
  );
}
