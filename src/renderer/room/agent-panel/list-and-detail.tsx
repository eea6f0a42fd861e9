import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { cn } from '../../lib/cn';

interface Props {
  /** With a width the two stand side by side; without one the detail covers the list while it is open. */
  listWidth: number | null;
  isOpen: boolean;
  list: ReactNode;
  children: ReactNode;
}

/** A covered list stays mounted, so it keeps its scroll position and what was typed in it. */
export function ListAndDetail({ listWidth, isOpen, list, children }: Props) {
  const split = listWidth !== null;
  const isCovered = !split && isOpen;

  // The keys go with the view: into the detail that covers the list, and back to the row that opened it.
  const detail = useRef<HTMLDivElement>(null);
  const opener = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const focused = document.activeElement as HTMLElement;
    if (!isCovered) {
      if (focused === document.body) opener.current?.focus({ preventScroll: true });
      opener.current = null;
    } else if (detail.current?.previousElementSibling?.contains(focused)) {
      opener.current = focused;
      detail.current.focus();
    }
  }, [isCovered]);

  return (
    <div className="relative flex size-full min-h-0">
      <div
        style={split ? { width: listWidth } : undefined}
        className={cn('flex min-w-0 flex-col', split ? 'border-r border-line' : 'flex-1', isCovered && 'invisible')}
      >
        {list}
      </div>
      {(split || isOpen) && (
        <div
          ref={detail}
          tabIndex={-1}
          className={cn('flex min-w-0 flex-col outline-none', split ? 'flex-1' : 'absolute inset-0')}
        >
          {children}
        </div>
      )}
    </div>
  );
}
