import { type ComponentType, useEffect, useState } from 'react';
import { TabLoading } from './nuvra-loading';

/**
 * A screen whose module is loaded when it is first shown. Not `React.lazy`: that holds a screen back for 300 ms once its
 * loading view was shown, and never asks again for a module that failed.
 */
export function screen(load: () => Promise<ComponentType>): ComponentType {
  let loaded: ComponentType | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each route, as the module loads
  return function Screen() {
    const [state, setState] = useState<{ page?: ComponentType; failure?: unknown }>({ page: loaded });
    useEffect(() => {
      if (loaded) return;
      let gone = false;
      load().then(
        (page) => {
          loaded = page;
          if (!gone) setState({ page });
        },
        (failure) => gone || setState({ failure: failure ?? new Error('This page could not be loaded') }),
      );
      return () => {
        gone = true;
      };
    }, []);
    if (state.failure) throw state.failure;
    const Page = state.page;
    return Page ? <Page /> : <TabLoading />;
  };
}
