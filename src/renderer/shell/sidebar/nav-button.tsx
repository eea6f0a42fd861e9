import { type ComponentType, useEffect, useRef } from 'react';
import { Count } from '../../kit/count';
import { Tooltip } from '../../kit/tooltip';
import { cn } from '../../lib/cn';
import { listen } from '../../lib/listen';
import type { WorkerBadge } from '../../state/worker-status';

const DOT: Record<WorkerBadge['tone'], string> = {
  ok: 'bg-success',
  busy: 'animate-live bg-accent',
  warn: 'bg-warning',
  off: '',
};

interface Props {
  item: { label: string; icon: ComponentType<{ size?: number }> };
  collapsed: boolean;
  active: boolean;
  badge?: WorkerBadge;
  count?: number;
  className?: string;
  /** With Cmd or Ctrl held the page belongs into a new window. */
  onClick: (newWindow: boolean) => void;
}

/** One entry of the sidebar. */
export function NavButton({ item, collapsed, active, badge, count = 0, className, onClick }: Props) {
  const { label, icon: Icon } = item;
  const full = badge ? `${label} — ${badge.label}` : label;
  const button = useRef<HTMLButtonElement>(null);
  // In a low window the pages scroll, and a menu or a shortcut may lead to one that is out of sight.
  useEffect(() => {
    if (!active) return;
    const show = () => button.current?.scrollIntoView({ block: 'nearest' });
    show();
    return listen(window, { resize: show });
  }, [active]);
  return (
    <Tooltip label={collapsed || badge ? full : undefined} side="right">
      <button
        ref={button}
        type="button"
        aria-current={active ? 'page' : undefined}
        aria-label={count > 0 ? `${full}, ${count} unread` : full}
        onClick={(event) => onClick(event.metaKey || event.ctrlKey)}
        className={cn(
          'relative flex h-8 w-full shrink-0 items-center gap-2.5 rounded-md px-2 text-base -outline-offset-2',
          // Only the mouse fades: the mark is on another entry as soon as its page is there.
          active
            ? 'bg-raised font-medium text-ink shadow-raised ring-1 ring-line ring-inset'
            : 'bg-frame text-secondary hover:bg-control hover:text-ink hover:transition-colors hover:duration-(--time-hover)',
          className,
        )}
      >
        <span aria-hidden className="relative flex size-4 shrink-0 items-center justify-center">
          <Icon size={16} />
          {badge && badge.tone !== 'off' && (
            <span
              className={cn('absolute -right-1 -bottom-1 size-2 rounded-full ring-2 ring-frame', DOT[badge.tone])}
            />
          )}
          {collapsed && count > 0 && (
            <span className="absolute -top-0.5 -right-0.5 size-2 rounded-full bg-danger-fill ring-2 ring-frame" />
          )}
        </span>
        {!collapsed && (
          <>
            <span className="min-w-0 flex-1 truncate text-left">{label}</span> <Count value={count} alert />
          </>
        )}
      </button>
    </Tooltip>
  );
}
