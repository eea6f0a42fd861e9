import { useMemo } from 'react';

/** How many items two lists begin with alike. */
export function lengthInCommon<T>(a: readonly T[], b: readonly T[]): number {
  const end = Math.min(a.length, b.length);
  let length = 0;
  while (length < end && a[length] === b[length]) length++;
  return length;
}

const STRETCH = 100;

/**
 * `make` for a list that grows, such as a transcript: it is given a stretch of it at a time, and what it made of those that
 * stay as they were is kept. So one more item costs the same in the evening. The same result is the same object.
 */
export function inStretches<In, Out>(make: (stretch: readonly In[]) => Out[]): (items: readonly In[]) => Out[] {
  let former: readonly In[] = [];
  let stretches: Out[][] = [];
  let made: Out[] = [];
  return (items) => {
    stretches = stretches.slice(0, Math.floor(lengthInCommon(former, items) / STRETCH));
    for (let at = stretches.length * STRETCH; at < items.length; at += STRETCH)
      stretches.push(make(items.slice(at, at + STRETCH)));
    former = items;
    // Much quicker than `flat`.
    const next = ([] as Out[]).concat(...stretches);
    if (next.length !== made.length || lengthInCommon(next, made) < made.length) made = next;
    return made;
  };
}

/** `make` must stay the same function, or all is made anew. */
export function useInStretches<In, Out>(items: readonly In[], make: (stretch: readonly In[]) => Out[]): Out[] {
  const makeAll = useMemo(() => inStretches(make), [make]);
  return useMemo(() => makeAll(items), [makeAll, items]);
}
