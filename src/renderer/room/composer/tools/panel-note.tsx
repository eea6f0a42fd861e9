import { LoaderCircle } from 'lucide-react';
import type { ReactNode } from 'react';

/** What stands in a picker instead of its list. */
export const PanelNote = ({ busy = false, children }: { busy?: boolean; children: ReactNode }) => (
  <p role="status" className="flex items-center gap-2 px-2 py-3 text-ui text-muted">
    {busy && <LoaderCircle size={14} className="animate-spin" />}
    {children}
  </p>
);
