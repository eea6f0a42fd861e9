import { type ReactNode, useContext } from 'react';
import { useTabActive } from '../lib/on-view';
import { TopDocContext } from '../navigation/open-doc';

/** What is printed alone and whole while the person sees it: not in a tab behind, nor under a doc. */
export function Paper({ className, children }: { className?: string; children: ReactNode }) {
  const isActive = useTabActive();
  const isOnTop = useContext(TopDocContext);
  return (
    <article data-paper={(isActive && isOnTop) || undefined} className={className}>
      {children}
    </article>
  );
}
