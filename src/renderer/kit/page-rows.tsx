import { observeElementOffset, useVirtualizer, type VirtualItem } from '@tanstack/react-virtual';
import { type ReactNode, useCallback, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { DrawnWholeContext } from '../lib/drawn-later';
import { FindableRows, withFound } from './findable-rows';

/** Up to this height in pixels all rows are drawn. */
const SHORT = 2400;
/** So many new rows of one change keep those near the view drawn. */
const MAX_ARRIVED = 3;

interface Props<Row> {
  rows: Row[];
  rowKey: (row: Row) => string;
  /** A guess in pixels, the gap to the next row included; drawn rows are measured. */
  rowHeight: number;
  /** Where every row's height is known, none is measured, which spares a layout with each that is drawn. */
  exactHeight?: (row: Row) => number;
  /** For rows that cost much to draw: of a long list, no more than these come in one frame. */
  drawnAtOnce?: number;
  /** Rows that arrive above the view don't move what is being read. */
  keepsPlace?: boolean;
  /** What a list of such rows is called, for those who hear the page. */
  label?: string;
  children: (row: Row) => ReactNode;
}

/** Holds back the new items beyond `atOnce` until the next frames; those from `firstInView` on come first. */
function useFewAtOnce(items: VirtualItem[], firstInView: number, atOnce = Infinity): VirtualItem[] {
  const drawn = useRef(new Set<unknown>());
  const [, drawMore] = useReducer((round: number) => round + 1, 0);
  const fresh = items.filter(({ key }) => !drawn.current.has(key));
  const above = fresh.filter(({ index }) => index < firstInView);
  const waiting = [...fresh.slice(above.length), ...above.reverse()].slice(atOnce);
  const shown = items.filter((item) => !waiting.includes(item));
  useLayoutEffect(() => {
    if (atOnce === Infinity) return;
    const frame = requestAnimationFrame(() => {
      drawn.current = new Set(shown.map(({ key }) => key));
      if (waiting.length > 0) drawMore();
    });
    return () => cancelAnimationFrame(frame);
  });
  return shown;
}

/** Rows of any height that scroll with the page around them. Of many, only those near the view are drawn. */
export function PageRows<Row>({
  rows,
  rowKey,
  rowHeight,
  exactHeight,
  drawnAtOnce,
  keepsPlace = false,
  label,
  children,
}: Props<Row>) {
  const box = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<{ scroller: Element; top: number } | null>(null);
  const isLong = rows.length * rowHeight > SHORT;

  useLayoutEffect(() => {
    const element = box.current!;
    const scroller = element.closest('.overflow-y-auto');
    if (!isLong || !scroller) return;
    const locate = () => {
      const { top: from } = scroller.getBoundingClientRect();
      const top = Math.round(element.getBoundingClientRect().top - from + scroller.scrollTop);
      setPlace((held) => (held?.top === top ? held : { scroller, top }));
    };
    // Whatever moves the rows, such as a banner above them, changes the page's height too.
    const observer = new ResizeObserver(locate);
    for (const content of scroller.children) observer.observe(content);
    return () => observer.disconnect();
  }, [isLong]);

  // While each frame is a page further, as under a dragged scrollbar, the rows beside the view would never be seen.
  const isLeaping = useRef(false);
  // Until new rows are measured, a guess that is too high pushes others out of reach, which would be drawn anew at once.
  const counted = useRef(rows.length);
  const arrived = Math.min(Math.max(0, rows.length - counted.current), MAX_ARRIVED);
  useLayoutEffect(() => {
    counted.current = rows.length;
  });
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => place?.scroller ?? null,
    initialOffset: () => place?.scroller.scrollTop ?? 0,
    estimateSize: (index) => exactHeight?.(rows[index]!) ?? rowHeight,
    getItemKey: useCallback((index: number) => rowKey(rows[index]!), [rows, rowKey]),
    observeElementOffset: (list, onScroll) =>
      observeElementOffset(list, (offset, isScrolling) => {
        isLeaping.current = isScrolling && Math.abs(offset - (list.scrollOffset ?? 0)) > (list.scrollRect?.height ?? 0);
        onScroll(offset, isScrolling);
      }),
    overscan: isLeaping.current ? 0 : Math.ceil(240 / rowHeight) + arrived,
    scrollMargin: place?.top,
    enabled: isLong && place !== null,
  });

  const near = useFewAtOnce(virtual.getVirtualItems(), virtual.range?.startIndex ?? 0, drawnAtOnce);
  const [found, setFound] = useState<string>();
  const items = withFound(near, virtual.measurementsCache, found);

  // The browser's own scroll anchoring gives up on rows that are placed by `top`.
  const anchor = useRef<{ rows: Row[]; key: unknown; offset: number }>(null);
  useLayoutEffect(() => {
    if (!keepsPlace || !place) return;
    const held = anchor.current;
    if (held && held.rows !== rows && place.scroller.scrollTop > place.top) {
      const moved = virtual.measurementsCache[rows.findIndex((row) => rowKey(row) === held.key)];
      if (moved) place.scroller.scrollTop += moved.start - place.top - held.offset;
    }
    const [first] = virtual.getVirtualItems();
    anchor.current = first ? { rows, key: first.key, offset: first.start - place.top } : null;
  });

  const list = label ? { role: 'list', 'aria-label': label } : {};
  const item = label ? { role: 'listitem' } : {};
  if (!isLong) {
    return (
      <div ref={box} {...list}>
        {rows.map((row) => (
          <div key={rowKey(row)} {...item}>
            {children(row)}
          </div>
        ))}
      </div>
    );
  }
  return (
    <div ref={box} {...list} className="relative" style={{ height: virtual.getTotalSize() || rows.length * rowHeight }}>
      {items.map(({ key, index, start }) => (
        <div
          key={key}
          ref={exactHeight ? undefined : virtual.measureElement}
          data-index={index}
          {...item}
          // On its own, a row that stays isn't painted again when others come and go.
          className="absolute inset-x-0 isolate"
          style={{ top: start - (place?.top ?? 0) }}
        >
          <DrawnWholeContext value={key === found}>{children(rows[index]!)}</DrawnWholeContext>
        </div>
      ))}
      <FindableRows
        list={box}
        count={rows.length}
        rowKey={(index) => rowKey(rows[index]!)}
        sourceOf={(index) => rows[index]}
        onFound={setFound}
      >
        {(index) => children(rows[index]!)}
      </FindableRows>
    </div>
  );
}
