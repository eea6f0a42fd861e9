import { cn } from '../lib/cn';

interface Props {
  value: number;
  /** Mentions get the sign and the stronger colour. */
  mention?: boolean;
  /** Notices that wait are red as well, without the sign. */
  alert?: boolean;
  className?: string;
}

/** How many new things wait; nothing for none. */
export function Count({ value, mention, alert, className }: Props) {
  if (value <= 0) return null;
  return (
    <span
      className={cn(
        'inline-flex h-4.25 min-w-4.25 shrink-0 items-center justify-center rounded-full px-1 text-2xs leading-none font-bold text-white tabular-nums',
        mention || alert ? 'bg-danger-fill' : 'bg-accent-fill',
        className,
      )}
    >
      {mention && '@'}
      {value > 99 ? '99+' : value}
    </span>
  );
}
