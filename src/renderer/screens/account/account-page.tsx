import type { ReactNode } from 'react';
import { Label } from '../../kit/label';
import { PageHeader } from '../../kit/page-header';

interface Props {
  /** The small line over the title. */
  label: string;
  title: string;
  description?: ReactNode;
  children: ReactNode;
}

/** The narrow column of a person's own pages. */
export function AccountPage({ label, title, description, children }: Props) {
  return (
    <div className="mx-auto max-w-[760px] p-5 @3xl:p-8">
      <Label className="mb-1">{label}</Label>
      <PageHeader title={title} description={description} />
      <div className="flex flex-col gap-4">{children}</div>
    </div>
  );
}
