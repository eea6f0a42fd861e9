import type { ReactNode } from 'react';
import { Label } from '../../kit/label';
import { NARROW_CLASS, PAGE_COLUMN_CLASS } from '../../kit/page-column';
import { PageHeader } from '../../kit/page-header';
import { cn } from '../../lib/cn';

interface Props {
  /** The small line over the title. */
  label: string;
  title: string;
  description?: ReactNode;
  children: ReactNode;
}

/** One of a person's own pages. */
export function AccountPage({ label, title, description, children }: Props) {
  return (
    <div data-page="flowing" className="min-h-full">
      <div className={PAGE_COLUMN_CLASS}>
        <Label className="mb-1">{label}</Label>
        <PageHeader title={title} description={description} />
        <div className={cn('flex flex-col gap-4', NARROW_CLASS)}>{children}</div>
      </div>
    </div>
  );
}
