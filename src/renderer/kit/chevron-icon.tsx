import { ChevronDown, ChevronRight } from 'lucide-react';
import { cn } from '../lib/cn';

interface Props {
  expanded: boolean;
  size?: number;
  /** Folded, it points at the words beside it. */
  sideways?: boolean;
  className?: string;
}

/** The arrow on what can be unfolded. */
export function ChevronIcon({ expanded, size = 18, sideways = false, className }: Props) {
  const [Icon, turned] = sideways ? [ChevronRight, 'rotate-90'] : [ChevronDown, 'rotate-180'];
  return (
    <Icon
      size={size}
      className={cn('shrink-0 transition-transform duration-(--time-turn)', expanded && turned, className)}
    />
  );
}
