import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

/** A white card that frames a list, a table or a form. */
export function Panel({ className, children }: { className?: string; children: ReactNode }) {
  return <section className={cn('rounded-lg border border-line bg-surface', className)}>{children}</section>;
}
