import { useVirtualizer } from '@tanstack/react-virtual';
import {
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react';
import { cn } from '../lib/cn';
import { DrawnWholeContext } from '../lib/drawn-later';
import { FindableRows, withFound } from './findable-rows';

/** Up to here all rows are drawn. */
const FEW = 100;

interface Props extends Omit<ComponentProps<'div'>, 'children'> {
  count: number;
  /** In pixels, the gap to the next row included. */
  rowHeight: (index: number) => number;
  rowKey: (index: number) => string;
  /** A row that has to be in view, such as the one that the arrow keys stand on. */
  shown?: number;
  /** Before and after the rows: they scroll with them and are always drawn. */
  header?: ReactNode;
  footer?: ReactNode;
  /** Draws a row. */
  children: (index: number) => ReactNode;
}

/** A list that scrolls in its own box and stays fast with thousands of rows. */
export function LongList({ count, rowHeight, rowKey, shown, header, footer, className, children, ...rest }: Props) {
  const box = useRef<HTMLDivElement>(null);
  const isLong = count > FEW;
  const heightOf = useEffectEvent(rowHeight);
  const head = useRef<HTMLDivElement>(null);
  const [headHeight, setHeadHeight] = useState(0);
  const measuresHead = isLong && Boolean(header);
  useEffect(() => {
    if (!measuresHead) return;
    const observer = new ResizeObserver(() => setHeadHeight(head.current?.offsetHeight ?? 0));
    observer.observe(head.current!);
    return () => observer.disconnect();
  }, [measuresHead]);
  const virtual = useVirtualizer({
    count,
    getScrollElement: () => box.current,
    estimateSize: rowHeight,
    getItemKey: rowKey,
    overscan: 4,
    scrollMargin: headHeight,
    enabled: isLong,
  });

  useEffect(() => {
    const { current: scroller } = box;
    if (!scroller || shown === undefined || shown < 0) return;
    // Only the list scrolls: `scrollIntoView` would move the page around it as well.
    let top = head.current?.offsetHeight ?? 0;
    for (let index = 0; index < shown; index += 1) top += heightOf(index);
    const bottom = top + heightOf(shown);
    if (top < scroller.scrollTop) scroller.scrollTop = top;
    else if (bottom > scroller.scrollTop + scroller.clientHeight) scroller.scrollTop = bottom - scroller.clientHeight;
  }, [shown]);

  const rows = useRef<HTMLDivElement>(null);
  const [found, setFound] = useState<string>();

  const row = (index: number, style: CSSProperties) => (
    <div key={rowKey(index)} role="presentation" data-index={index} style={style}>
      <DrawnWholeContext value={rowKey(index) === found}>{children(index)}</DrawnWholeContext>
    </div>
  );
  return (
    <div ref={box} className={cn('overflow-y-auto', className)} {...rest}>
      {header && <div ref={head}>{header}</div>}
      {isLong ? (
        <div ref={rows} role="presentation" className="relative" style={{ height: virtual.getTotalSize() }}>
          {withFound(virtual.getVirtualItems(), virtual.measurementsCache, found).map(({ index, start, size }) =>
            row(index, { position: 'absolute', insetInline: 0, top: start - headHeight, height: size }),
          )}
          <FindableRows
            list={rows}
            count={count}
            rowKey={rowKey}
            // A row may follow from anything that its list knows.
            sourceOf={() => children}
            onFound={setFound}
          >
            {children}
          </FindableRows>
        </div>
      ) : (
        Array.from({ length: count }, (_, index) => row(index, { height: rowHeight(index) }))
      )}
      {footer}
    </div>
  );
}
