import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { Skeleton } from '../../kit/skeleton';
import { cn } from '../../lib/cn';
import { ChatSkeleton } from '../../room/pane/chat-skeleton';

/** A room on its way, with everything in its place. */
export const RoomShellSkeleton = () => (
  <div className="flex h-full flex-col" aria-busy>
    <span className="sr-only">Loading session</span>
    <div className="flex h-11 shrink-0 items-center justify-between border-b border-line px-4">
      <Skeleton className="h-3 w-40" />
      <Skeleton className="h-7 w-24" />
    </div>
    <ChatSkeleton />
    <div className={cn(ROOM_CHAT_COLUMN_CLASS, 'pb-4')}>
      <Skeleton className="h-26 rounded-xl" />
    </div>
  </div>
);
