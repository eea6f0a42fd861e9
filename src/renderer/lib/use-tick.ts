import { useReducer } from 'react';
import { usePoll } from './on-view';

/** Renders the caller again every so many milliseconds while it is on view; never with 0. */
export function useTick(every: number): void {
  const [, tick] = useReducer((count: number) => count + 1, 0);
  usePoll(tick, every, '', { later: true });
}
