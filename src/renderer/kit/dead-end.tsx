import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';

interface Props {
  title?: string;
  reason: ReactNode;
  /** The ways out, as buttons. */
  children?: ReactNode;
}

/** Stands in the place of a whole page that can't be shown. */
export function DeadEnd({ title, reason, children }: Props) {
  return (
    <div className="mx-auto flex max-w-120 flex-col items-center px-5 pt-24 text-center">
      <TriangleAlert size={20} strokeWidth={1.75} aria-hidden className="mb-3 text-warning" />
      <div role="alert" className="max-w-full break-words">
        {title && <h1 className="mb-1 text-lg font-medium text-ink">{title}</h1>}
        <p className={title ? 'text-muted' : 'text-secondary'}>{reason}</p>
      </div>
      {children && <div className="mt-4 flex flex-wrap justify-center gap-2">{children}</div>}
    </div>
  );
}
