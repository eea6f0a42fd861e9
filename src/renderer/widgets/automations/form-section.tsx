import type { ReactNode } from 'react';

/** One question of a long form. Every section but the first has a rule above it. */
export function Section({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-3 border-t border-line py-5 first:border-t-0 first:pt-0">
      <div className="flex items-center justify-between gap-3">
        <h2 className="text-md font-medium text-ink">{title}</h2>
        {action}
      </div>
      {children}
    </section>
  );
}
