import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';

/** Fills the panel while it has nothing else to show. */
export const PanelMessage = ({ tone = 'muted', children }: { tone?: 'muted' | 'danger'; children: ReactNode }) => (
  <div
    className={cn(
      'flex size-full items-center justify-center p-5 text-center text-sm leading-relaxed',
      tone === 'danger' ? 'text-danger-text' : 'text-muted',
    )}
  >
    {children}
  </div>
);
