import {
  Bell,
  ChevronRight,
  CircleCheck,
  CircleHelp,
  CircleX,
  type LucideIcon,
  MessageCircle,
  MessageSquareText,
  ShieldAlert,
  Zap,
} from 'lucide-react';
import { type NoticeKind, noticeTerms, notificationHref } from '../../../common/notices';
import { notificationPreview } from '../../../common/notification-preview';
import type { UserNotification } from '../../../common/workspaces';
import { opensSomething } from '../../api/tab-nav';
import { cn } from '../../lib/cn';
import { formatter } from '../../lib/format-date';
import { timeAgo } from '../../lib/time-ago';
import { Link } from '../../navigation/router';
import { markNotificationsRead } from '../../state/notifications';

const NEUTRAL = 'border border-line bg-surface text-secondary';
const ACCENT = 'bg-accent-soft text-accent-text';

const NOTIFICATION_KIND: Record<NoticeKind, { icon: LucideIcon; tone: string }> = {
  run_finished: { icon: CircleCheck, tone: 'bg-success-soft text-success-text' },
  run_failed: { icon: CircleX, tone: 'bg-danger-soft text-danger-text' },
  question: { icon: CircleHelp, tone: 'bg-warning-soft text-warning-text' },
  approval: { icon: ShieldAlert, tone: 'bg-warning-soft text-warning-text' },
  review: { icon: MessageSquareText, tone: ACCENT },
  message: { icon: MessageCircle, tone: ACCENT },
  automation_created: { icon: Zap, tone: ACCENT },
  automation_finished: { icon: CircleCheck, tone: NEUTRAL },
  automation_failed: { icon: CircleX, tone: 'bg-danger-soft text-danger-text' },
  event: { icon: Bell, tone: ACCENT },
};
/** Of a kind that only a newer server knows. */
const OTHER_KIND = { icon: Bell, tone: NEUTRAL };

const fullTime = formatter({ dateStyle: 'medium', timeStyle: 'short' });

/** One notice: a click opens what it is about, and marks it read unless that waits for an answer. */
export function NotificationRow({ notice }: { notice: UserNotification }) {
  const { id, kind, title, body, roomName, readAt, createdAt } = notice;
  const href = notificationHref(notice, opensSomething);
  const unread = !readAt;
  const context = roomName && !title.startsWith(roomName) ? roomName : '';
  const { body: isWrittenAs, isReadByClick } = noticeTerms(kind);
  const preview = isWrittenAs === 'command' ? body : notificationPreview(body);
  const { icon: Icon, tone } = NOTIFICATION_KIND[kind] ?? OTHER_KIND;

  const read = () => {
    if (unread && isReadByClick) void markNotificationsRead([id]);
  };
  const look = cn(
    'group relative flex w-full gap-3 px-4 py-3 text-left -outline-offset-2 transition-colors duration-(--time-hover)',
    context || preview ? 'items-start' : 'items-center',
    unread ? 'bg-accent-soft/50 hover:bg-accent-soft' : 'hover:bg-control/50',
  );
  const content = (
    <>
      {unread && <span aria-hidden className="absolute inset-y-0 left-0 w-0.5 bg-accent" />}
      <span className={cn('flex size-8 shrink-0 items-center justify-center rounded-full', tone)}>
        <Icon size={16} />
      </span>
      <span className="min-w-0 flex-1">
        <span className={cn('block truncate font-medium', unread ? 'text-ink' : 'text-secondary')}>{title}</span>
        {context && <span className="block truncate text-sm text-secondary">{context}</span>}
        {preview && (
          <span dir="auto" className="line-clamp-2 text-sm break-words text-muted">
            {preview}
          </span>
        )}
      </span>
      <time
        dateTime={new Date(createdAt).toISOString()}
        title={fullTime(createdAt)}
        className="shrink-0 text-xs leading-5 text-faint tabular-nums"
      >
        {timeAgo(createdAt)}
      </time>
      <span className="relative flex size-5 shrink-0 items-center justify-center">
        {unread && (
          <span
            role="img"
            aria-label="Unread"
            className={cn('size-2 rounded-full bg-accent', href && 'group-hover:opacity-0')}
          />
        )}
        {href && (
          <ChevronRight
            size={14}
            className="absolute text-muted opacity-0 transition-opacity duration-(--time-hover) group-hover:opacity-100"
          />
        )}
      </span>
    </>
  );
  if (!href) {
    return (
      <button type="button" className={look} onClick={read}>
        {content}
      </button>
    );
  }
  return (
    <Link href={href} className={look} onClick={read} onAuxClick={(event) => event.button === 1 && read()}>
      {content}
    </Link>
  );
}
