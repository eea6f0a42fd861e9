import { useCallback, useEffect, useRef, useState } from 'react';
import { useOnceOnView } from './on-view';
import { type Resource, type ResourceOptions, useResource } from './resource';

interface Options<T> extends ResourceOptions<T> {
  delayMs?: number;
}

export interface Refreshed<T> extends Resource<T> {
  /** A load is under way, the first one or a later one. */
  refreshing: boolean;
}

/**
 * A resource that loads again, after `delayMs`, whenever `trigger` changes (a filter, a refresh counter). Its data stay
 * meanwhile, which they don't for another `key`. Out of view it waits until it is looked at.
 */
export function useRefreshed<T>(
  key: string | null,
  ask: (key: string, held: T | null) => Promise<T>,
  trigger: unknown,
  { delayMs = 0, ...options }: Options<T> = {},
): Refreshed<T> {
  const resource = useResource(key, ask, options);
  const { reload: load } = resource;
  const [pending, setPending] = useState(0);
  const reload = useCallback(async () => {
    setPending((count) => count + 1);
    await load();
    setPending((count) => count - 1);
  }, [load]);

  const refresh = useOnceOnView(reload);
  const seen = useRef({ key, trigger });
  useEffect(() => {
    const before = seen.current;
    seen.current = { key, trigger };
    // A new key loads by itself.
    if (before.key !== key || before.trigger === trigger) return;
    if (!delayMs) return refresh();
    const timer = setTimeout(refresh, delayMs);
    return () => clearTimeout(timer);
  }, [key, trigger, delayMs, refresh]);

  return { ...resource, reload, refreshing: resource.loading || pending > 0 };
}
