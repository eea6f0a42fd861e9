import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { NuvraLoading } from './brand/nuvra-loading';

type Loaded<P> = ComponentType<P> | { default: ComponentType<P> };

interface Options {
  /** What stands there until the module has arrived. */
  loading?: () => ReactNode;
}

/**
 * A heavy component whose module is loaded when it is first shown, once for all places that show it. A failed load is
 * thrown to the nearest error boundary; drawn afresh, the component asks again. Not `React.lazy`: that holds a component
 * back for 300 ms once its loading view was shown, and never asks again for a module that failed.
 */
export function dynamic<P extends object>(
  loader: () => Promise<Loaded<P>>,
  { loading = () => <NuvraLoading /> }: Options = {},
): ComponentType<P> {
  const view = loading();
  let component: ComponentType<P> | undefined;
  let pending: Promise<void> | null = null;
  const load = () => {
    pending ??= loader()
      .then((module) => {
        component = 'default' in module ? module.default : module;
      })
      .finally(() => {
        pending = null;
      });
    return pending;
  };

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each module, as its caller loads
  return function DynamicComponent(props: P) {
    const [state, setState] = useState<{ failure?: unknown }>({});
    const Component = component;
    // By what was rendered: a shared load may end between the render and its effect.
    const isWaiting = !Component;
    useEffect(() => {
      if (!isWaiting) return;
      let gone = false;
      (component ? Promise.resolve() : load()).then(
        () => gone || setState({}),
        (failure) => gone || setState({ failure: failure ?? new Error('This part could not be loaded') }),
      );
      return () => {
        gone = true;
      };
    }, [isWaiting]);
    if (state.failure) throw state.failure;
    return Component ? <Component {...props} /> : view;
  };
}
