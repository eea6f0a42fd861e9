import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { GhostRows } from './ghost-rows';

interface Props {
  icon: LucideIcon;
  title: string;
  action?: ReactNode;
  className?: string;
}

/** What a list screen shows when its list is empty. */
export function EmptyState({ icon, title, action, className }: Props) {
  return (
    <div
      className={cn(
        'flex animate-rise flex-col items-center rounded-xl border border-dashed border-line-strong px-6 py-10',
        className,
      )}
    >
      <GhostRows icon={icon} />
      <p className="relative -mt-4 max-w-100 text-center font-medium text-balance text-secondary">{title}</p>
      {action && <div className="mt-4 flex flex-wrap justify-center gap-2">{action}</div>}
    </div>
  );
}
