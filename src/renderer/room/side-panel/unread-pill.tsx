import { Count } from '../../kit/count';
import { cn } from '../../lib/cn';
import type { ChannelUnread } from '../spaces/unread';

interface Props {
  unread?: ChannelUnread;
  hidden?: boolean;
  className?: string;
}

export function UnreadPill({ unread, hidden = false, className }: Props) {
  if (!unread?.count || hidden) return null;
  const { count, mentions } = unread;
  const title = mentions === 0 ? `${count} new` : mentions === 1 ? '1 mention' : `${mentions} mentions`;
  return (
    <span title={title} className={cn('flex shrink-0', className)}>
      <Count value={mentions || count} mention={mentions > 0} />
    </span>
  );
}
