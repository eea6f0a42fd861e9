import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn';
import { Tooltip } from './tooltip';

interface Props extends ComponentProps<'button'> {
  icon: LucideIcon;
  /** The accessible name, and the tooltip unless `tooltip` says another or none. */
  label: string;
  tooltip?: string;
  /** "sm" stands in rows. */
  size?: 'sm' | 'md';
}

export function IconButton({
  icon: Icon,
  label,
  tooltip = label,
  size = 'md',
  type = 'button',
  className,
  ...rest
}: Props) {
  return (
    <Tooltip label={tooltip}>
      <button
        type={type}
        aria-label={label}
        className={cn(
          'inline-flex shrink-0 items-center justify-center rounded-md text-muted transition-colors duration-(--time-hover) hover:bg-control hover:text-ink active:scale-[0.97] disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-accent-soft aria-pressed:text-accent-text',
          size === 'sm' ? 'size-7' : 'size-8',
          className,
        )}
        {...rest}
      >
        <Icon size={size === 'sm' ? 14 : 16} strokeWidth={1.75} aria-hidden />
      </button>
    </Tooltip>
  );
}
