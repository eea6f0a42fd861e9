/*
 * Renders a small rounded label whose colours come from a table of tones, with an optional icon
 * ahead of its content. The tone type is derived from the table's keys, so a new entry there is at
 * once a valid tone.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

const TONES = {
  neutral: 'bg-control text-muted',
  accent: 'bg-accent-soft text-accent-text',
  success: 'bg-success-soft text-success-text',
  warning: 'bg-warning-soft text-warning-text',
  danger: 'bg-danger-soft text-danger-text',
  violet: 'bg-violet-soft text-violet',
  orange: 'bg-orange-soft text-orange',
};

export type BadgeTone = keyof typeof TONES;

interface Props {
  tone?: BadgeTone;
  /**
   * The component itself, not an element, since the badge sets its size.
   */
  icon?: LucideIcon;
  title?: string;
  className?: string;
  children?: ReactNode;
}

/** A state or a kind in one or two words. */
export function Badge({ tone = 'neutral', icon: Icon, title, className, children }: Props) {
  return (
    <span
      title={title}
      className={cn(
        'inline-flex h-5 shrink-0 items-center gap-1 rounded-full px-2 text-2xs font-medium whitespace-nowrap',
        TONES[tone],
        className,
      )}
    >
      {Icon && <Icon size={12} />}
      {children}
    </span>
  );
}
