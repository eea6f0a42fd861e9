import { type RefObject, useEffect } from 'react';

/** An overlay that fades out gives the focus back at once: the keys belong to what lies under it again. */
export function useReleaseFocus(open: boolean, box: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const focused = document.activeElement;
    if (!open && focused instanceof HTMLElement && box.current?.contains(focused)) focused.blur();
  }, [open, box]);
}
