import type { CSSProperties } from 'react';

export const MENU_WIDTH = 260;
const MENU_MAX_HEIGHT = 360;

const GAP = 8;
const EDGE = 8;

/** Where a menu of the prompt stands beside its trigger: above it when there is room, or more room than below. */
export function menuPosition(
  anchor: Pick<DOMRect, 'left' | 'top' | 'bottom'>,
  width = MENU_WIDTH,
  maxHeight = MENU_MAX_HEIGHT,
): CSSProperties {
  const above = anchor.top - GAP;
  const below = window.innerHeight - anchor.bottom - GAP;
  const isUpward = above >= Math.min(maxHeight, 140) || above >= below;
  return {
    position: 'fixed',
    left: Math.min(Math.max(EDGE, anchor.left), window.innerWidth - width - EDGE),
    width,
    maxHeight: Math.min(maxHeight, Math.max(96, isUpward ? above : below)),
    ...(isUpward ? { bottom: window.innerHeight - anchor.top + GAP } : { top: anchor.bottom + GAP }),
  };
}
