import { useLayoutEffect, useRef } from 'react';
import { keepUnchanged } from '../../../lib/keep-unchanged';
import { usePoll } from '../../../lib/on-view';
import { type Resource, useResource } from '../../../lib/resource';

/**
 * A resource whose answers keep the objects that didn't change, and whose poll follows what it holds: `intervalFor`
 * gives the milliseconds, or 0 for no poll.
 */
export function useKeptResource<T>(
  key: string,
  ask: (key: string) => Promise<T>,
  intervalFor: (data: T | null) => number,
): Resource<T> {
  const shown = useRef<T>(null);
  const resource = useResource(key, async () => {
    const answer = await ask(key);
    return keepUnchanged(shown.current, answer);
  });
  useLayoutEffect(() => {
    shown.current = resource.data;
  });
  const interval = intervalFor(resource.data);
  usePoll(resource.reload, interval, `${key} ${interval}`, { later: true });
  return resource;
}
