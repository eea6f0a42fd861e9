import type { ReactNode } from 'react';
import { cn } from '../lib/cn';
import { PAGE_COLUMN_CLASS } from './page-column';

/** The column of a screen that is as high as its tab: what it holds scrolls inside. */
export const FullHeightColumn = ({ children }: { children: ReactNode }) => (
  // It leaves room for the scrollbar that other pages have, or their columns would stand a little further left.
  <div className="absolute inset-0 overflow-hidden [scrollbar-gutter:stable]">
    <div className={cn('flex h-full flex-col', PAGE_COLUMN_CLASS)}>{children}</div>
  </div>
);
