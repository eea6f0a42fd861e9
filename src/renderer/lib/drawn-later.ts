import { createContext, useContext, useDeferredValue } from 'react';

/** True around what has to be complete at once, since its words are searched. */
export const DrawnWholeContext = createContext(false);

/** False in the caller's first render and true in a second one, which React slices: for the costly part of a row. */
export function useDrawnLater(): boolean {
  const isWhole = useContext(DrawnWholeContext);
  return useDeferredValue(true, isWhole);
}
