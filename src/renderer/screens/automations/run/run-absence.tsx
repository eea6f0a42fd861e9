import { Clock } from 'lucide-react';

/** What a run or its files wait for. */
export function RunAbsence({ children }: { children: string }) {
  return (
    <p className="flex items-baseline gap-2 text-muted">
      <Clock size={14} className="shrink-0 translate-y-0.5" />
      {children}
    </p>
  );
}
