import { LoaderCircle } from 'lucide-react';
import { cn } from '../lib/cn';

/** A spinner with the words for what is under way. */
export function Spinner({ className, children }: { className?: string; children: string }) {
  return (
    <p role="status" className={cn('flex animate-late items-center gap-2 text-muted', className)}>
      <LoaderCircle size={14} className="shrink-0 animate-spin" />
      {children}
    </p>
  );
}
