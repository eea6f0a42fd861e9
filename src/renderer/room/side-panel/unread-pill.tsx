import { Count } from '../../kit/count';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { GENERAL_ONLY } from '../spaces/spaces';
import { useTeamNav } from '../spaces/team-nav';
import { type ChannelUnread, spaceChannel, sumUnread } from '../spaces/unread';
import { useShownSpace } from '../spaces/use-space-controller';

interface Props {
  unread?: ChannelUnread;
  hidden?: boolean;
  className?: string;
}

export function UnreadPill({ unread, hidden = false, className }: Props) {
  if (!unread?.count || hidden) return null;
  const { count, mentions } = unread;
  const title = mentions === 0 ? `${count} new` : counted(mentions, 'mention');
  return (
    <span title={title} className={cn('flex shrink-0', className)}>
      <Count value={mentions || count} mention={mentions > 0} />
    </span>
  );
}

/** Of all spaces, or of all but one. */
export function useSpacesUnread(exceptId?: string): ChannelUnread {
  const spaces = useTeamNav()?.spaces.spaces ?? GENERAL_ONLY;
  const { unread } = useShownSpace();
  return sumUnread(
    unread,
    spaces.filter(({ id }) => id !== exceptId).map(({ id }) => spaceChannel(id)),
  );
}

/** What people have written in the spaces and to this person alone, on whatever leads to the side panel. */
export function PanelUnread({ exceptId, className }: { exceptId?: string; className?: string }) {
  const { count, mentions } = useSpacesUnread(exceptId);
  const direct = useTeamNav()?.dm.totalUnread ?? 0;
  return <UnreadPill unread={{ count: count + direct, mentions }} className={className} />;
}

/** On the corner of an icon. */
export const CORNER_MARK_CLASS = 'pointer-events-none absolute -top-1 -right-0.5 origin-right scale-85';
