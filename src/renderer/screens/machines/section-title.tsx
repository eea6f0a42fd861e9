import type { ReactNode } from 'react';

export function SectionTitle({ count, children }: { count?: number; children: ReactNode }) {
  return (
    <h2 className="mb-2.5 flex items-center gap-1.5 text-2xs font-medium tracking-[0.06em] text-muted uppercase">
      {children}{' '}
      {count !== undefined && <span className="font-normal tracking-normal text-faint tabular-nums">{count}</span>}
    </h2>
  );
}
