import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

interface Props {
  title: ReactNode;
  /** One muted line. */
  description?: ReactNode;
  actions?: ReactNode;
}

/** The title of a screen, once at its top. */
export function PageHeader({ title, description, actions }: Props) {
  return (
    <header
      className={cn('mb-6 flex flex-wrap items-start justify-between gap-x-4', !description && 'items-end gap-y-3')}
    >
      <div className="max-w-max min-w-0 grow basis-60 self-start">
        <h1 className="text-xl font-semibold break-words text-ink">{title}</h1>
        {description && <p className="mt-1 break-words text-muted">{description}</p>}
      </div>
      {/* Level with the description's first line, however many it has: the same place on every screen. */}
      {actions && <div className={cn('flex flex-wrap items-center gap-2', description && 'mt-4.5')}>{actions}</div>}
    </header>
  );
}
