import { useCallback, useContext } from 'react';
import { TabNavContext } from '../../api/tab-nav';
import { type ArdixContext, setArdixContext } from './ardix-context';

/** Hands something to Ardix, and opens the Ask screen unless what is open takes it already. */
export function useAskArdix(): (context: ArdixContext) => void {
  const nav = useContext(TabNavContext);
  return useCallback(
    (context) => {
      setArdixContext(context);
      const path = nav?.pathname ?? '';
      if (path !== '/ask' && !path.startsWith('/room/')) nav?.navigate('/ask');
    },
    [nav],
  );
}
