import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useContext, useEffect } from 'react';
import { TabIdContext } from '../lib/leaving';

/** The tabs that show one. Whoever chooses the same page again there means it to be tried again. */
const tabIds = new Set<string | undefined>();
export const isDeadEnd = (tabId: string): boolean => tabIds.has(tabId);

interface Props {
  title?: string;
  reason: ReactNode;
  /** The ways out, as buttons. */
  children?: ReactNode;
}

/** Stands in the place of a whole page that can't be shown. */
export function DeadEnd({ title, reason, children }: Props) {
  const tabId = useContext(TabIdContext);
  useEffect(() => {
    tabIds.add(tabId);
    return () => void tabIds.delete(tabId);
  }, [tabId]);
  return (
    <div className="mx-auto flex max-w-120 flex-col items-center px-5 pt-24 text-center">
      <TriangleAlert size={20} className="mb-3 text-warning" />
      <div role="alert" className="max-w-full break-words">
        {title && <h1 className="mb-1 text-lg font-medium text-ink">{title}</h1>}
        <p className={title ? 'text-muted' : 'text-secondary'}>{reason}</p>
      </div>
      {children && <div className="mt-4 flex flex-wrap justify-center gap-2">{children}</div>}
    </div>
  );
}
