import { Brain, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { GhostRows } from './ghost-rows';

interface Props {
  /** Null for none. */
  icon?: LucideIcon | null;
  title: string;
  /** Without a frame of its own, since a card is one already. */
  inCard?: boolean;
  children?: ReactNode;
}

/** The small empty state of a section inside a screen. */
export function EmptyHint({ icon = Brain, title, inCard = false, children }: Props) {
  return (
    <div
      className={cn(
        'flex flex-col items-center text-center',
        inCard ? 'py-2' : 'rounded-lg border border-dashed border-line-strong px-4 py-6',
      )}
    >
      <GhostRows icon={icon ?? undefined} rows={2} compact />
      <p className="mt-2 text-ui font-medium text-secondary">{title}</p>
      {children && <div className="mt-1 max-w-90 text-sm text-balance text-muted">{children}</div>}
    </div>
  );
}
