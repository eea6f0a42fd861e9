import { type RefObject, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { FIND_DRAWN_EVENT } from '../../common/find-events';
import { type Part, partsOf, placeRows, type RowPlaces, rowsBetween } from './row-places';
import type { TranscriptRow } from './transcript-rows';

/** How far beyond the view rows are drawn, in pixels. */
const MARGIN = 1200;
/** What a frame can spare for drawing rows. */
const BUDGET_MS = 6;
/** More drawn rows than these are given up again, but for those near the view. */
const KEPT_ROWS = 160;
/** What is drawn for a view that has no size, since it isn't shown. */
const LAST_ROWS = 20;

/**
 * The browser holds on to what it saw in the view when the reader came there; after a long way that was a gap. A scroll
 * makes it look again.
 */
function lookForAnchor(view: HTMLElement): void {
  const { scrollTop } = view;
  view.scrollTop = scrollTop - 1;
  view.scrollTop = scrollTop;
}

export interface RowWindow {
  places: RowPlaces;
  parts: Part[];
  /** Draws what the view shows, before it is painted. For layout effects. */
  drawVisible: () => void;
  /** Draws what is near the view, nearest first, as far as the coming frame allows, and the rest in the next ones. */
  drawSoon: () => void;
  /** Draws one row at once. */
  draw: (key: string) => void;
  /** A person has done something in this row: it stays, with whatever was typed or opened there. */
  keep: (key?: string) => void;
}

/**
 * Which rows of a transcript are drawn: those near the view. Gaps of about the right height stand for the others. What
 * is wrong about a gap is put right out of sight, where the browser itself keeps the reader's place.
 */
export function useRowWindow(
  rows: TranscriptRow[],
  view: RefObject<HTMLElement | null>,
  list: RefObject<HTMLElement | null>,
): RowWindow {
  const [drawn, setDrawn] = useState<ReadonlySet<string>>(new Set());
  /** Another object whenever rows were measured. */
  const [heights, setHeights] = useState(() => new Map<string, number>());
  const [kept] = useState(() => new Set<string>());
  const places = useMemo(() => placeRows(rows, heights), [rows, heights]);
  const parts = useMemo(() => partsOf(places, drawn), [places, drawn]);

  const latest = useRef({ places, parts });
  useLayoutEffect(() => {
    latest.current = { places, parts };
  }, [places, parts]);

  /** The keys of undrawn rows in the view and so far around it, those nearest to its middle first. */
  const undrawn = useCallback(
    (margin: number): { keys: string[]; fillsView: boolean } => {
      let fillsView = false;
      if (!view.current || !list.current) return { keys: [], fillsView };
      const { places, parts } = latest.current;
      const { top, bottom } = view.current.getBoundingClientRect();
      if (top === bottom) {
        const drawn = new Set(parts.map(({ row }) => row));
        const last = places.rows.slice(-LAST_ROWS).filter((row) => !drawn.has(row));
        return { keys: last.map(({ key }) => key), fillsView };
      }
      const middle = (top + bottom) / 2;
      const found: { key: string; distance: number }[] = [];
      parts.forEach(({ gap }, index) => {
        const box = gap && list.current!.children[index]?.getBoundingClientRect();
        if (!box || box.bottom < top - margin || box.top > bottom + margin) return;
        fillsView ||= box.top <= top && box.bottom >= bottom;
        const near = rowsBetween(places, gap, top - margin - box.top, bottom + margin - box.top);
        for (let at = near.from; at < near.to; at++) {
          const rowTop = box.top + places.above[at]! - places.above[gap.from]!;
          const rowBottom = box.top + places.above[at + 1]! - places.above[gap.from]!;
          found.push({ key: places.rows[at]!.key, distance: Math.max(rowTop - middle, middle - rowBottom) });
        }
      });
      return { keys: found.sort((a, b) => a.distance - b.distance).map(({ key }) => key), fillsView };
    },
    [view, list],
  );

  const drawVisible = useCallback(() => {
    const { keys } = undrawn(0);
    if (keys.length > 0) setDrawn((drawn) => new Set([...drawn, ...keys]));
  }, [undrawn]);

  const draw = useCallback(
    (key: string) => {
      flushSync(() => setDrawn((drawn) => new Set([...drawn, key])));
      const index = latest.current.parts.findIndex(({ row }) => row?.key === key);
      list.current?.children[index]?.dispatchEvent(new Event(FIND_DRAWN_EVENT, { bubbles: true }));
    },
    [list],
  );

  const giveUpFarRows = useCallback(() => {
    const { parts } = latest.current;
    if (parts.length <= KEPT_ROWS || !document.getSelection()?.isCollapsed) return;
    const { top, bottom } = view.current!.getBoundingClientRect();
    const stay = new Set(kept);
    const measured = new Map<string, number>();
    parts.forEach(({ row }, index) => {
      if (!row) return;
      const box = list.current!.children[index]!.getBoundingClientRect();
      measured.set(row.key, box.height);
      if (box.bottom > top - 2 * MARGIN && box.top < bottom + 2 * MARGIN) stay.add(row.key);
    });
    if (stay.size >= measured.size) return;
    setHeights((heights) => new Map([...heights, ...measured]));
    setDrawn(stay);
  }, [view, list, kept]);

  const frame = useRef(0);
  const drawSoon = useCallback(() => {
    const drawNear = () => {
      frame.current = 0;
      if (!view.current) return;
      const { keys, fillsView } = undrawn(MARGIN);
      const end = performance.now() + BUDGET_MS;
      let count = 0;
      while (count < keys.length && performance.now() < end) draw(keys[count++]!);
      if (fillsView) lookForAnchor(view.current);
      if (count < keys.length) drawSoon();
      else giveUpFarRows();
    };
    frame.current ||= requestAnimationFrame(drawNear);
  }, [view, undrawn, draw, giveUpFarRows]);
  useLayoutEffect(() => () => cancelAnimationFrame(frame.current), []);

  const keep = useCallback((key?: string) => void (key && kept.add(key)), [kept]);
  return { places, parts, drawVisible, drawSoon, draw, keep };
}
