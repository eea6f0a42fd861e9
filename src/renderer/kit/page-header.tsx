import type { ReactNode } from 'react';

interface Props {
  title: ReactNode;
  /** One muted line. */
  description?: ReactNode;
  actions?: ReactNode;
}

/** The title of a screen, once at its top. */
export function PageHeader({ title, description, actions }: Props) {
  return (
    <header className="mb-6 flex flex-wrap items-end justify-between gap-x-4 gap-y-3">
      <div className="max-w-max min-w-0 grow basis-60 self-start">
        <h1 className="text-xl font-semibold break-words text-ink">{title}</h1>
        {description && <p className="mt-1 break-words text-muted">{description}</p>}
      </div>
      {actions && <div className="flex flex-wrap items-center gap-2">{actions}</div>}
    </header>
  );
}
