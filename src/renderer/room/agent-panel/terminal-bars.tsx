import { Plus, SquareTerminal, X } from 'lucide-react';
import { useLayoutEffect, useRef } from 'react';
import { Button } from '../../kit/button';
import { IconButton } from '../../kit/icon-button';
import { cn } from '../../lib/cn';
import type { TerminalStatus } from './terminal-line';
import type { TerminalTabs } from './terminal-tabs';

/** How far something has to move to stand within its frame. */
const beyond = (start: number, end: number, from: number, to: number): number =>
  start < from ? start - from : Math.max(0, Math.min(end - to, start - from));

interface TabsProps extends Pick<TerminalTabs, 'tabs' | 'activeId' | 'select'> {
  /** Without it the tabs have no close buttons; the last tab never has one. */
  onRemove?: (id: string) => void;
}

export function TerminalTabButtons({ tabs, activeId, select, onRemove }: TabsProps) {
  const active = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever another one is shown
  useLayoutEffect(() => {
    const tab = active.current;
    // Only the row scrolls: `scrollIntoView` would move the page around it as well.
    const row = tab?.parentElement;
    if (!tab || !row) return;
    const [from, to] = [tab.getBoundingClientRect(), row.getBoundingClientRect()];
    const [x, y] = [beyond(from.left, from.right, to.left, to.right), beyond(from.top, from.bottom, to.top, to.bottom)];
    if (x || y) row.scrollBy(x, y);
  }, [activeId]);
  return tabs.map(({ id, label }) => (
    <div
      key={id}
      ref={id === activeId ? active : undefined}
      className={cn(
        'group flex h-7 shrink-0 items-center rounded-md',
        id === activeId ? 'bg-control text-ink' : 'text-muted hover:bg-control/50 hover:text-ink',
      )}
    >
      <button
        type="button"
        aria-pressed={id === activeId}
        onClick={() => select(id)}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-2 text-sm -outline-offset-2"
      >
        <SquareTerminal size={14} className="shrink-0" />
        <span className="max-w-32.5 truncate">{label}</span>
      </button>
      {onRemove && tabs.length > 1 && (
        <IconButton
          icon={X}
          size="sm"
          label="Close terminal"
          className="-ml-2 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
          onClick={() => onRemove(id)}
        />
      )}
    </div>
  ));
}

/** `limit` says why there can be no further one. */
export const NewTerminalButton = ({ limit, onClick }: { limit?: string; onClick: () => void }) => (
  // A disabled button shows no tooltip of its own.
  <span title={limit} className="flex">
    <IconButton icon={Plus} size="sm" label="New terminal" disabled={Boolean(limit)} onClick={onClick} />
  </span>
);

/** Shown once a shell has ended or failed. */
export function ReconnectBar({ state, message, onReconnect }: TerminalStatus & { onReconnect: () => void }) {
  if (state !== 'error' && state !== 'closed') return null;
  const isError = state === 'error';
  return (
    <div
      role={isError ? 'alert' : 'status'}
      className="flex shrink-0 items-center gap-3 border-b border-line py-1.5 pr-2 pl-3"
    >
      <p className={cn('min-w-0 flex-1 text-sm wrap-anywhere', isError ? 'text-danger-text' : 'text-muted')}>
        {message || (isError ? 'Terminal error.' : 'Shell closed.')}
      </p>
      <Button size="sm" onClick={onReconnect}>
        Reconnect
      </Button>
    </div>
  );
}
