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
  /** It deletes something. */
  danger?: boolean;
}

/** In rows only under the pointer or the keys: a list in which everything can be deleted isn't red. */
const DANGER = {
  sm: 'hover:bg-danger-soft hover:text-danger-text focus-visible:text-danger-text',
  md: 'text-danger-text hover:bg-danger-soft hover:text-danger-text',
};

export function IconButton({
  icon: Icon,
  label,
  tooltip = label,
  size = 'md',
  type = 'button',
  danger = false,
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
          danger && DANGER[size],
          className,
        )}
        {...rest}
      >
        <Icon size={size === 'sm' ? 14 : 16} />
      </button>
    </Tooltip>
  );
}
