import type { ReactNode } from 'react';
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
  return (
    <div className="relative flex size-full min-h-0">
      <div
        style={split ? { width: listWidth } : undefined}
        className={cn(
          'flex min-w-0 flex-col',
          split ? 'border-r border-line' : 'flex-1',
          !split && isOpen && 'invisible',
        )}
      >
        {list}
      </div>
      {(split || isOpen) && (
        <div className={cn('flex min-w-0 flex-col', split ? 'flex-1' : 'absolute inset-0')}>{children}</div>
      )}
    </div>
  );
}
