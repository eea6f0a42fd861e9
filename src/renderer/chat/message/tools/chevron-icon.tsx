/*
 * Draws a chevron that turns upside down when expanded; it is hidden from screen readers, so the
 * surrounding control must announce its state.
 */
import { ChevronDown } from 'lucide-react';
import { cn } from '../../../lib/cn';

export function ChevronIcon({ expanded, size = 18 }: { expanded: boolean; size?: number }) {
  return (
    <ChevronDown
      size={size}
      strokeWidth={1.75}
      aria-hidden
      className={cn('shrink-0 text-muted transition-transform duration-(--time-turn)', expanded && 'rotate-180')}
    />
  );
}
