import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';

interface Props {
  title: ReactNode;
  description?: ReactNode;
  /** Buttons, a pill or a select, at the right edge of the header. */
  action?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A section of settings. Hairlines part its children; its rows answer to the card's own width. */
export function SettingsCard({ title, description, action, className, children }: Props) {
  return (
    <section className={cn('@container rounded-lg border border-line bg-surface', className)}>
      <header className="flex flex-wrap items-start justify-between gap-x-4 gap-y-2 px-4 py-3.5">
        <div className="min-w-0 flex-1 basis-56">
          <h3 className="font-medium break-words text-ink">{title}</h3>
          {description && <p className="mt-0.5 max-w-[72ch] text-sm break-words text-muted">{description}</p>}
        </div>
        {action && <div className="flex shrink-0 items-center gap-2">{action}</div>}
      </header>
      {children && <div className="divide-y divide-line border-t border-line empty:hidden">{children}</div>}
    </section>
  );
}

/** A padded area of a card, for forms and free text. */
export function SettingsBlock({ className, children }: { className?: string; children: ReactNode }) {
  return <div className={cn('flex flex-col gap-3 px-4 py-3.5', className)}>{children}</div>;
}
