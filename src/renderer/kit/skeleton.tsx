import { cn } from '../lib/cn';

/** Holds the place of what is loading; give it that thing's size. */
export function Skeleton({ className }: { className?: string }) {
  return <div aria-hidden className={cn('animate-wait rounded-md bg-control', className)} />;
}
