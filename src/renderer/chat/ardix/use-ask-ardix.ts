import { useCallback, useContext } from 'react';
import { TabNavContext } from '../../api/tab-nav';
import { type ArdixContext, setArdixContext } from './ardix-context';

/** Hands something to Ardix, and opens the Ask screen unless something on view has taken it. */
export function useAskArdix(): (context: ArdixContext) => void {
  const nav = useContext(TabNavContext);
  return useCallback(
    (context) => {
      if (!setArdixContext(context)) nav?.navigate('/ask');
    },
    [nav],
  );
}
