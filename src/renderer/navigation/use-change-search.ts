import { useCallback } from 'react';
import { usePathname } from '../api/tab-nav';
import { useReadSearch, useRouter } from './router';

/** Sets parameters of the address in place, or removes those given as null. The others stay. */
export function useChangeSearch(): (changes: Record<string, string | null>) => void {
  const pathname = usePathname();
  const readSearch = useReadSearch();
  const { replace } = useRouter();
  return useCallback(
    (changes) => {
      const search = readSearch();
      for (const [name, value] of Object.entries(changes)) {
        if (value === null) search.delete(name);
        else search.set(name, value);
      }
      replace(search.size > 0 ? `${pathname}?${search}` : pathname);
    },
    [pathname, readSearch, replace],
  );
}
