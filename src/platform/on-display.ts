import type { Rect } from './shell';

/** How far a window may reach over the left or top edge of a display and still count as visible there. */
const EDGE = 50;

/** Whether a window with this top left corner can be seen and taken hold of. */
export const isOnDisplay = (x: number, y: number, workAreas: Rect[]): boolean =>
  workAreas.some(
    (area) => x >= area.x - EDGE && y >= area.y - EDGE && x < area.x + area.width && y < area.y + area.height,
  );
