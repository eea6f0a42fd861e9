import type { VirtualItem } from '@tanstack/react-virtual';
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { FIND_DRAWN_EVENT, UNDRAWN_WORDS } from '../../common/find-events';
import { DrawnWholeContext, WordsOnlyContext } from '../lib/drawn-later';
import { createRowReader } from '../lib/row-words';
import { isReadingRows, offerRows } from '../lib/undrawn-rows';
import { BETWEEN_ROWS, useSearchedWords } from '../lib/use-undrawn-words';

/** Rows that are drawn together to be read. */
const READ_AT_ONCE = 8;

/** The drawn rows, with the one that was found among them. */
export function withFound(drawn: VirtualItem[], all: VirtualItem[], found?: string): VirtualItem[] {
  const item = found !== undefined && all.find(({ key }) => key === found);
  if (!item || drawn.some(({ index }) => index === item.index)) return drawn;
  return [...drawn, item].sort((a, b) => a.index - b.index);
}

interface Props {
  /** The element around the rows; each drawn one is a child of it with its `data-index`. */
  list: RefObject<HTMLElement | null>;
  count: number;
  rowKey: (index: number) => string;
  /** What the words of a row follow from: they are read again once this is another object. */
  sourceOf: (index: number) => unknown;
  /** Draws that row in the list, at once. */
  onFound: (key: string) => void;
  children: (index: number) => ReactNode;
}

/**
 * Lets find in page search the rows that a long list doesn't draw. Each is drawn once, out of sight, and only its words
 * are kept.
 */
export function FindableRows({ list, count, rowKey, sourceOf, onFound, children }: Props) {
  const [read, setRead] = useState<number[]>([]);
  const shelf = useRef<HTMLDivElement>(null);
  const [known] = useState(() => new Map<string, { source: unknown; words: string }>());
  /** For one width of the list: at another, other parts of a row may show. */
  const reader = useRef<{ width: number; wordsOf: (row: Element) => string }>(null);

  const drawnRows = () => list.current!.querySelectorAll<HTMLElement>(':scope > [data-index]');

  const readRows = (until: number): boolean => {
    if (!list.current?.checkVisibility()) return true;
    const { clientWidth: width } = list.current;
    if (reader.current?.width !== width) {
      known.clear();
      const layOut = () => {
        shelf.current!.hidden = false;
      };
      reader.current = { width, wordsOf: createRowReader(layOut) };
    }
    const { wordsOf } = reader.current;
    const drawn = new Set([...drawnRows()].map((row) => Number(row.dataset.index)));
    const missing = Array.from({ length: count }, (_, index) => index).filter(
      (index) => !drawn.has(index) && known.get(rowKey(index))?.source !== sourceOf(index),
    );
    let at = 0;
    while (at < missing.length && (at === 0 || performance.now() < until)) {
      const next = missing.slice(at, at + READ_AT_ONCE);
      flushSync(() => setRead(next));
      shelf.current!.hidden = true;
      for (const [place, index] of next.entries()) {
        known.set(rowKey(index), { source: sourceOf(index), words: wordsOf(shelf.current!.children[place]!) });
      }
      at += READ_AT_ONCE;
    }
    if (at > 0) flushSync(() => setRead([]));
    return at >= missing.length;
  };
  const readSome = useEffectEvent(readRows);
  useEffect(() => offerRows((until) => readSome(until)), []);

  /** Between the drawn rows, so that the matches are counted in the order of the list. */
  const showWords = (textFor: (key: string, words: string) => Text) => {
    if (!isReadingRows()) readRows(Infinity);
    const places: Element[] = [];
    const wordsOf = (from: number, to: number) => {
      const place = document.createElement('div');
      place.setAttribute(UNDRAWN_WORDS, '');
      place.className = 'absolute [content-visibility:hidden]';
      for (let index = from; index < to; index++) {
        const key = rowKey(index);
        place.append(textFor(key, known.get(key)?.words ?? ''), BETWEEN_ROWS);
      }
      places.push(place);
      return place;
    };
    let next = 0;
    for (const row of drawnRows()) {
      const index = Number(row.dataset.index);
      if (index > next) row.before(wordsOf(next, index));
      next = index + 1;
    }
    if (next < count) list.current!.append(wordsOf(next, count));
    return () => {
      for (const place of places) place.remove();
    };
  };
  useSearchedWords(list, showWords, (key) => flushSync(() => onFound(key)));

  // What scrolls into view during a search is marked too.
  const marked = useRef(new Set<Element>());
  useEffect(() => {
    const rows = new Set<Element>(drawnRows());
    for (const row of rows)
      if (!marked.current.has(row)) row.dispatchEvent(new Event(FIND_DRAWN_EVENT, { bubbles: true }));
    marked.current = rows;
  });

  if (read.length === 0) return null;
  return (
    <div ref={shelf} hidden inert aria-hidden className="absolute inset-x-0 top-0 h-0 overflow-clip">
      <DrawnWholeContext value={true}>
        <WordsOnlyContext value={true}>
          {read.map((index) => (
            <div key={rowKey(index)}>{children(index)}</div>
          ))}
        </WordsOnlyContext>
      </DrawnWholeContext>
    </div>
  );
}
