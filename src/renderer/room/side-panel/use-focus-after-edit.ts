import { type RefObject, useLayoutEffect, useRef } from 'react';

/** For the button whose place a field takes for a while: it gets the keys back, unless the person has gone elsewhere. */
export function useFocusAfterEdit(isEditing: boolean): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const wasEditing = useRef(false);
  useLayoutEffect(() => {
    if (wasEditing.current && !isEditing && document.activeElement === document.body) button.current?.focus();
    wasEditing.current = isEditing;
  }, [isEditing]);
  return button;
}
