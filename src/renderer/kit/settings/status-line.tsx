/*
 * Shows one message at a time: an error as an alert, a notice as a status with a check mark. With
 * both set, only the error appears.
 */
import { Check } from 'lucide-react';
import { cn } from '../../lib/cn';

interface Props {
  error?: string;
  notice?: string;
  className?: string;
}

/** How the last action ended: its error, else its notice, else nothing. */
export function StatusLine({ error, notice, className }: Props) {
  // An empty string counts as no message, so it leaves no empty paragraph.
  if (!error && !notice) return null;
  return (
    <p
      role={error ? 'alert' : 'status'}
      className={cn('flex min-w-0 gap-1.5 text-sm', error ? 'text-danger-text' : 'text-success-text', className)}
    >
      {!error && <Check size={14} strokeWidth={2} className="mt-0.5 shrink-0" />}
      <span className="min-w-0 break-words">{error || notice}</span>
    </p>
  );
}
