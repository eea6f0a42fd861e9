import { LoaderCircle, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../../lib/cn';

/** Fills the panel while it has nothing else to show. */
export const PanelMessage = ({ tone = 'muted', children }: { tone?: 'muted' | 'danger'; children: ReactNode }) => (
  <div
    className={cn(
      'flex size-full items-center justify-center p-5 text-center text-sm leading-relaxed whitespace-pre-line',
      tone === 'danger' ? 'text-danger-text' : 'text-muted',
    )}
  >
    {children}
  </div>
);

export const Spinner = () => (
  <LoaderCircle role="status" aria-label="Loading" size={14} className="shrink-0 animate-spin text-muted" />
);

export const PanelSpinner = ({ children }: { children?: ReactNode }) => (
  <PanelMessage>
    <span className="flex animate-late items-center gap-2">
      <Spinner />
      {children}
    </span>
  </PanelMessage>
);

export const ErrorLine = ({ className, children }: { className?: string; children: ReactNode }) => (
  <p role="alert" className={cn('text-sm wrap-anywhere whitespace-pre-line text-danger-text', className)}>
    {children}
  </p>
);

/** What a pane will show once something is chosen. */
export const PanelHint = ({
  icon: Icon,
  title,
  children,
}: {
  icon?: LucideIcon;
  title: string;
  children: ReactNode;
}) => (
  <PanelMessage>
    <div className="max-w-64">
      {Icon && <Icon size={20} strokeWidth={1.5} className="mx-auto mb-2 text-faint" />}
      <p className="text-base font-medium text-ink">{title}</p>
      <p className="mt-1">{children}</p>
    </div>
  </PanelMessage>
);
