import { type RefObject, useEffect, useEffectEvent } from 'react';
import { FIND_MATCH_EVENT, FIND_SEARCH_EVENT, UNDRAWN_WORDS } from '../../common/find-events';
import { elementsIn, type KeyedRow, type Part, type RowPlaces } from './row-places';

/** Keeps the words of neighbouring rows apart, so that no match runs through two of them. */
export const BETWEEN_ROWS = '\u0000';

/**
 * Lets find in page search rows that aren't drawn. For each search `show` puts their words into the page, as texts that
 * `textFor` makes, and its answer takes them out. `draw` gets the key of the row whose match is to be shown.
 */
export function useSearchedWords(
  list: RefObject<HTMLElement | null>,
  show: (textFor: (key: string, words: string) => Text) => () => void,
  draw: (key: string) => void,
): void {
  const showWords = useEffectEvent(show);
  const drawFound = useEffectEvent(draw);
  useEffect(() => {
    const element = list.current!;
    const keys = new WeakMap<Node, string>();
    const textFor = (key: string, words: string) => {
      const text = document.createTextNode(words);
      keys.set(text, key);
      return text;
    };
    let takeOut = () => {};
    const onSearch = () => {
      takeOut();
      if (!element.checkVisibility()) return;
      takeOut = showWords(textFor);
      // The search ends before anything else runs.
      queueMicrotask(takeOut);
    };
    const onMatch = (event: Event) => {
      const key = keys.get((event as CustomEvent<Node>).detail);
      if (key !== undefined) drawFound(key);
    };
    document.addEventListener(FIND_SEARCH_EVENT, onSearch);
    element.addEventListener(FIND_MATCH_EVENT, onMatch);
    return () => {
      document.removeEventListener(FIND_SEARCH_EVENT, onSearch);
      element.removeEventListener(FIND_MATCH_EVENT, onMatch);
    };
  }, [list]);
}

/** The same for the gaps that stand for undrawn rows. */
export function useUndrawnWords<Row extends KeyedRow>(
  list: RefObject<HTMLElement | null>,
  { rows }: RowPlaces<Row>,
  parts: Part<Row>[],
  draw: (keys: string[]) => void,
  textOf: (row: Row) => string,
): void {
  useSearchedWords(
    list,
    (textFor) => {
      const filled = parts.flatMap(({ gap }, index) => {
        const part = gap && elementsIn(list.current!)[index];
        if (!part) return [];
        const place = part.querySelector(`[${UNDRAWN_WORDS}]`) ?? part;
        const words = rows.slice(gap.from, gap.to).flatMap((row) => [textFor(row.key, textOf(row)), BETWEEN_ROWS]);
        place.replaceChildren(...words);
        return place;
      });
      return () => {
        for (const place of filled) place.replaceChildren();
      };
    },
    (key) => draw([key]),
  );
}
