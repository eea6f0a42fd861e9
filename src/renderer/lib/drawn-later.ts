import { createContext, useContext, useDeferredValue } from 'react';

/** True around what has to be complete at once, since its words are searched. */
export const DrawnWholeContext = createContext(false);

/** True around what is drawn out of sight, only for its words to be read. */
export const WordsOnlyContext = createContext(false);

/** False in the caller's first render and true in a second one, which React slices: for the costly part of a row. */
export function useDrawnLater(isCostly = true): boolean {
  const isWhole = useContext(DrawnWholeContext);
  return useDeferredValue(true, isWhole || !isCostly);
}
