import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';

interface Props {
  icon?: LucideIcon;
  label: string;
  /** The tooltip. */
  title?: string;
  value: ReactNode;
  children?: ReactNode;
}

/** One figure with its name. */
export function UsageTile({ icon: Icon, label, title, value, children }: Props) {
  return (
    <div title={title} className="flex min-w-0 flex-col gap-1 rounded-md border border-line bg-page px-3 py-2.5">
      <div className="flex items-center gap-1.5 text-sm text-muted">
        {Icon && <Icon size={14} className="shrink-0" />}
        <span className="truncate">{label}</span>
      </div>
      <div className="text-2xl font-medium text-ink tabular-nums">{value}</div>
      {children}
    </div>
  );
}
