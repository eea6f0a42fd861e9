import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { FIND_MATCH_EVENT, FIND_SEARCH_EVENT, UNDRAWN_WORDS } from '../../common/find-events';
import { elementsIn, type KeyedRow, type Part, type RowPlaces } from './row-places';

/** Keeps the words of neighbouring rows apart, so that no match runs through two of them. */
export const BETWEEN_ROWS = '\u0000';

/** Lets find in page search the rows that aren't drawn, and draws the one whose match is to be shown. */
export function useUndrawnWords<Row extends KeyedRow>(
  list: RefObject<HTMLElement | null>,
  places: RowPlaces<Row>,
  parts: Part<Row>[],
  draw: (keys: string[]) => void,
  textOf: (row: Row) => string,
): void {
  const latest = useRef({ places, parts });
  useLayoutEffect(() => {
    latest.current = { places, parts };
  }, [places, parts]);

  useEffect(() => {
    const element = list.current!;
    const keys = new WeakMap<Node, string>();
    const onSearch = () => {
      if (!element.checkVisibility()) return;
      const { places, parts } = latest.current;
      parts.forEach(({ gap }, index) => {
        const part = gap && elementsIn(element)[index];
        if (!part) return;
        const place = part.querySelector(`[${UNDRAWN_WORDS}]`) ?? part;
        const words = places.rows.slice(gap.from, gap.to).flatMap((row) => {
          const text = document.createTextNode(textOf(row));
          keys.set(text, row.key);
          return [text, BETWEEN_ROWS];
        });
        place.replaceChildren(...words);
        // The search ends before anything else runs.
        queueMicrotask(() => place.replaceChildren());
      });
    };
    const onMatch = (event: Event) => {
      const key = keys.get((event as CustomEvent<Node>).detail);
      if (key) draw([key]);
    };
    document.addEventListener(FIND_SEARCH_EVENT, onSearch);
    element.addEventListener(FIND_MATCH_EVENT, onMatch);
    return () => {
      document.removeEventListener(FIND_SEARCH_EVENT, onSearch);
      element.removeEventListener(FIND_MATCH_EVENT, onMatch);
    };
  }, [list, draw, textOf]);
}
