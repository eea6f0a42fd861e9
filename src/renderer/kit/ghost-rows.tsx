import type { LucideIcon } from 'lucide-react';
import { cn } from '../lib/cn';

const BAR_WIDTHS = [
  ['46%', '72%'],
  ['38%', '60%'],
  ['52%', '66%'],
] as const;

interface Props {
  icon?: LucideIcon;
  rows?: number;
  compact?: boolean;
  className?: string;
}

/** The outline of a list that isn't there yet. */
export function GhostRows({ icon: Icon, rows = 3, compact = false, className }: Props) {
  const tile = compact ? 'size-6' : 'size-8';
  return (
    <div
      aria-hidden
      className={cn(
        'mx-auto flex w-full flex-col gap-2 [mask-image:linear-gradient(to_bottom,#000_35%,transparent)]',
        compact ? 'max-w-65' : 'max-w-85',
        className,
      )}
    >
      {Array.from({ length: rows }, (_, row) => {
        const [first, second] = BAR_WIDTHS[row % 3]!;
        return (
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: the rows are nothing but their place
            key={row}
            className={cn(
              'flex items-center rounded-lg border border-line bg-surface',
              compact ? 'gap-2 p-1.5' : 'gap-3 p-2.5',
            )}
            style={{ opacity: 1 - 0.22 * row, transform: `scale(${1 - 0.035 * row})` }}
          >
            {row === 0 && Icon ? (
              <span
                className={cn(
                  'flex shrink-0 items-center justify-center rounded-md border border-line text-secondary',
                  tile,
                )}
              >
                <Icon size={compact ? 12 : 16} />
              </span>
            ) : (
              <span className={cn('shrink-0 rounded-md bg-control', tile)} />
            )}
            <span className="flex min-w-0 flex-1 flex-col gap-1.5">
              <span className="h-2 rounded-full bg-control-strong" style={{ width: first }} />
              <span className="h-1.5 rounded-full bg-control" style={{ width: second }} />
            </span>
          </div>
        );
      })}
    </div>
  );
}
