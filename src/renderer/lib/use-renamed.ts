import { useRef } from 'react';

/**
 * For a field with a name that others may change while a person types there. `before` is that name as the person knows it;
 * `look` answers the one that somebody has given it since, which they know from then on.
 */
export function useRenamed(name: string): { before: () => string; look: () => string | undefined } {
  const known = useRef(name);
  return {
    before: () => known.current,
    look() {
      if (known.current === name) return undefined;
      known.current = name;
      return name;
    },
  };
}
