import { cn } from '../lib/cn';

const TONES = {
  neutral: 'bg-inverse',
  accent: 'bg-accent',
  success: 'bg-success',
  warning: 'bg-warning',
  danger: 'bg-danger',
};

interface Props {
  /** What is measured, for assistive technology. */
  label: string;
  /** From 0 to 1. */
  value: number;
  tone?: keyof typeof TONES;
  className?: string;
}

/** A filling bar; the number stands beside it. */
export function Progress({ label, value, tone = 'accent', className }: Props) {
  const percent = Math.round(Math.min(1, Math.max(0, value)) * 100);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      className={cn('h-1 w-full overflow-hidden rounded-full bg-control', className)}
    >
      <div
        className={cn('h-full rounded-full transition-[width] duration-(--time-turn)', TONES[tone])}
        style={{ width: `${percent}%` }}
      />
    </div>
  );
}
