import type { ReactNode } from 'react';
import { useTabActive } from '../lib/on-view';

/** What is printed alone and whole, unless its tab is behind another one. Of several, the uppermost is. */
export const Paper = ({ className, children }: { className?: string; children: ReactNode }) => (
  <article data-paper={useTabActive() || undefined} className={className}>
    {children}
  </article>
);
