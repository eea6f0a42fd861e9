import type { ComponentProps } from 'react';
import { cn } from '../../lib/cn';

interface Props extends ComponentProps<'div'> {
  open: boolean;
  /** In pixels; as high as what it holds unless given. */
  openHeight?: number;
}

/** A region that opens downwards and closes upwards. */
export function AgentDisclosure({ open, openHeight, className, style, children, ...rest }: Props) {
  const unit = openHeight === undefined ? 'fr' : 'px';
  return (
    <div
      aria-hidden={!open}
      inert={!open}
      className={cn(
        'grid origin-top transition-[grid-template-rows,opacity,clip-path,translate] ease-out',
        open
          ? 'duration-(--time-open) [clip-path:inset(0)]'
          : 'pointer-events-none -translate-y-1 opacity-0 duration-(--time-close) [clip-path:inset(0_0_100%)]',
        className,
      )}
      style={{ gridTemplateRows: `${open ? (openHeight ?? 1) : 0}${unit}`, ...style }}
      {...rest}
    >
      <div className="min-h-0 overflow-hidden">{children}</div>
    </div>
  );
}
