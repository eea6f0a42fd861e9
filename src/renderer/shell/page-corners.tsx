import { cn } from '../lib/cn';

const CORNERS = [
  '-top-px -left-px before:top-0 before:left-0',
  '-top-px -right-px before:top-0 before:right-0',
  '-bottom-px -left-px before:bottom-0 before:left-0',
  '-right-px -bottom-px before:right-0 before:bottom-0',
];

/**
 * Rounds the page by painting the frame's colour over its corners. A rounded clip would look the same, but without a
 * graphics card it makes the browser mask the whole page at every frame.
 */
export function PageCorners() {
  return CORNERS.map((corner) => (
    <span
      key={corner}
      className={cn(
        'pointer-events-none absolute z-[calc(var(--z-panel)-1)] size-3.5 overflow-clip before:absolute before:size-7 before:rounded-full before:border before:border-line before:shadow-[0_0_0_14px_var(--color-frame)]',
        corner,
      )}
    />
  ));
}
