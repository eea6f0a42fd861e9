/*
 * Shows that something is loading, by an icon hidden from screen readers and a line whose status
 * role announces its text.
 */
import { LoaderCircle } from 'lucide-react';

export const Spinner = () => (
  <LoaderCircle size={14} strokeWidth={1.75} aria-hidden className="shrink-0 animate-spin text-muted" />
);

export const LoadingLine = ({ children }: { children: string }) => (
  <p role="status" className="flex items-center gap-2 text-muted">
    <Spinner />
    {children}
  </p>
);
