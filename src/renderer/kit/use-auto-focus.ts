import { type RefObject, useEffect, useRef } from 'react';
import { useTabActive } from '../lib/on-view';
import { isBusyElsewhere } from '../lib/takes-input';

/** A field that wants the focus at once can't take it in a tab behind the others, so it does when that comes to the front. */
export function useAutoFocus(field: RefObject<HTMLElement | null>, isWanted = false): void {
  const isActive = useTabActive();
  const isDue = useRef(isWanted);
  useEffect(() => {
    if (!isDue.current || !isActive || !field.current) return;
    isDue.current = false;
    if (!isBusyElsewhere(field.current)) field.current.focus({ preventScroll: true });
  }, [isActive, field]);
}
