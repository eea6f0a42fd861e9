import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';

interface Props {
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  /** Stands under the line, starting under the title where there is room. */
  below?: ReactNode;
  className?: string;
  /** The controls at the right edge. */
  children?: ReactNode;
}

/** One line of a settings card. */
export function SettingsRow({ icon, title, description, below, className, children }: Props) {
  return (
    <div className={cn('px-4 py-3', className)}>
      <div className="flex items-center gap-3">
        {icon}
        <div className="min-w-0 flex-1">
          <div className="break-words text-ink">{title}</div>
          {description && <div className="text-sm break-words text-muted">{description}</div>}
        </div>
        {children && <div className="flex shrink-0 items-center gap-2">{children}</div>}
      </div>
      {below && <div className={cn('mt-2.5 flex flex-col gap-2 empty:hidden', icon && '@md:pl-11')}>{below}</div>}
    </div>
  );
}

/** The tile at the start of a row, around `icon` or a small picture. */
export function RowIcon({
  icon: Icon,
  className,
  children,
}: {
  icon?: LucideIcon;
  className?: string;
  children?: ReactNode;
}) {
  return (
    <span
      className={cn(
        'flex size-8 shrink-0 items-center justify-center rounded-md border border-line bg-page text-secondary',
        className,
      )}
    >
      {Icon && <Icon size={16} />}
      {children}
    </span>
  );
}
