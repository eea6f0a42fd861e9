import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

/** The small capitals over a group. */
export function Label({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cn('text-2xs font-medium tracking-[0.06em] text-muted uppercase', className)}>{children}</div>;
}
