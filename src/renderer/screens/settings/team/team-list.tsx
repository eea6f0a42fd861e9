import { memo, type ReactNode, useCallback } from 'react';
import { LongList } from '../../../kit/long-list';
import { cn } from '../../../lib/cn';
import { useDrawnLater } from '../../../lib/drawn-later';

const rowHeight = () => 56;

interface Props<T> {
  label: string;
  items: T[];
  /** Stays the same function: a new one has all rows measured again. */
  idOf: (item: T) => string;
  children: (item: T) => ReactNode;
}

/** Up to here all rows are drawn at once. */
const MANY = 20;

interface RowProps {
  index: number;
  draw: (index: number) => ReactNode;
  /** Fills in by a background render, which React slices, and not in the task that opens or scrolls the list. */
  deferred: boolean;
}

/** Scrolling draws only the rows that come into view. */
const Row = memo(function Row({ index, draw, deferred }: RowProps) {
  const isReady = useDrawnLater(deferred);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the list wraps each row in an element of its own
    <div role="listitem" className={cn('flex h-full items-center gap-3 px-4', index > 0 && 'border-t border-line')}>
      {isReady && draw(index)}
    </div>
  );
});

/** Members or invites. Many of them scroll in a box, so that what follows stays within reach. */
export function TeamList<T>({ label, items, idOf, children }: Props<T>) {
  const rowKey = useCallback((index: number) => idOf(items[index]!), [items, idOf]);
  const draw = (index: number) => children(items[index]!);
  return (
    <LongList
      role="list"
      aria-label={label}
      className="max-h-105"
      count={items.length}
      rowHeight={rowHeight}
      rowKey={rowKey}
    >
      {(index) => <Row index={index} draw={draw} deferred={items.length > MANY} />}
    </LongList>
  );
}
