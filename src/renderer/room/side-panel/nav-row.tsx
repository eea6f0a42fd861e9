import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';

/** Marks the active row at its left edge. */
export const ACTIVE_BAR_CLASS = 'absolute top-1/2 left-0 h-4 w-[3px] -translate-y-1/2 rounded-r-full bg-accent';

/** The look of a space, an agent or a conversation in the side panel. */
export const navRowClass = (active: boolean, extra?: string): string =>
  cn(
    'relative flex w-full items-center gap-2.5 rounded-md px-2 text-left text-base transition-colors duration-(--time-hover)',
    active
      ? 'bg-raised text-ink shadow-raised ring-1 ring-line ring-inset'
      : 'text-secondary hover:bg-control hover:text-ink',
    extra,
  );

export const GroupLabel = ({ children }: { children: ReactNode }) => (
  <div className="px-2 pt-2 pb-1 text-xs text-muted">{children}</div>
);
