import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

interface Props {
  title: string;
  description?: ReactNode;
  actions?: ReactNode;
  icon?: LucideIcon;
}

export function SectionHeader({ title, description, actions, icon: Icon }: Props) {
  return (
    <div className="mb-3 flex flex-wrap items-end justify-between gap-x-4 gap-y-2">
      <div className="max-w-max min-w-0 grow basis-60">
        <h2 className="flex items-baseline gap-2 text-lg font-medium text-ink">
          {Icon && <Icon size={16} className="shrink-0 self-center text-muted" />}
          {title}
        </h2>
        {description && <p className="mt-0.5 text-ui text-muted">{description}</p>}
      </div>
      {actions && <div className={cn('flex flex-wrap items-center gap-2', !description && '-my-1')}>{actions}</div>}
    </div>
  );
}
