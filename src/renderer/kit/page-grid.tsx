import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { PageRows } from './page-rows';

const GAP = 12;

interface Props<Item extends { id: string }> {
  items: Item[];
  /** In pixels: as many columns as fit, up to `maxColumns`. */
  minWidth: number;
  maxColumns?: number;
  /** A guess; drawn rows are measured. */
  itemHeight: number;
  /** For cards that cost much to draw: no more rows of them than these come in one frame. */
  drawnAtOnce?: number;
  /** Draws an item, with its key. */
  children: (item: Item) => ReactNode;
}

const firstId = (row: { id: string }[]) => row[0]!.id;

/** Cards in columns that scroll with the page. Of many, only those near the view are drawn. */
export function PageGrid<Item extends { id: string }>(props: Props<Item>) {
  const { items, minWidth, maxColumns = Infinity, itemHeight, drawnAtOnce, children } = props;
  const box = useRef<HTMLDivElement>(null);
  const [fitting, setFitting] = useState(0);
  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => setFitting(Math.max(1, Math.floor((element.offsetWidth + GAP) / (minWidth + GAP))));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [minWidth]);

  const columns = Math.min(fitting, maxColumns);
  const rows = useMemo(
    () =>
      Array.from({ length: columns && Math.ceil(items.length / columns) }, (_, row) =>
        items.slice(row * columns, (row + 1) * columns),
      ),
    [items, columns],
  );
  const style = { gap: GAP, paddingBottom: GAP, gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` };
  return (
    <div ref={box}>
      <PageRows rows={rows} rowKey={firstId} rowHeight={itemHeight + GAP} drawnAtOnce={drawnAtOnce}>
        {(row) => (
          <div className="grid" style={style}>
            {row.map(children)}
          </div>
        )}
      </PageRows>
    </div>
  );
}
