import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { Skeleton } from '../../kit/skeleton';
import { cn } from '../../lib/cn';

const ROWS = [['w-[72%]'], ['w-[88%]', 'w-[44%]'], ['w-[56%]'], ['w-4/5']];

/** Messages on their way. */
export const ChatSkeleton = () => (
  <div className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex min-h-0 flex-1 flex-col gap-6 overflow-hidden pt-6')}>
    {ROWS.map((lines) => (
      <div key={lines[0]} className="flex gap-3">
        <Skeleton className="size-9 shrink-0 rounded-full" />
        <div className="flex min-w-0 flex-1 flex-col gap-2 pt-1">
          <Skeleton className="h-3 w-24" />
          {lines.map((width) => (
            <Skeleton key={width} className={cn('h-3', width)} />
          ))}
        </div>
      </div>
    ))}
  </div>
);
