/*
 * Turns pointer moves and arrow keys on a handle into new widths for the caller, who holds the
 * width and sets its bounds. Pressing the handle stores where the drag began; that state starts an
 * effect which listens on the window until the pointer is released or cancelled. Arrow keys skip
 * the drag and report a final width at once.
 */
import { type PointerEvent as ReactPointerEvent, useEffect, useEffectEvent, useState } from 'react';
import { listen } from './listen';

interface Options {
  width: number;
  /** The edge of the panel that is dragged. */
  edge: 'left' | 'right';
  cursor: string;
  onResize: (width: number) => void;
  onResizeEnd: (width: number) => void;
}

const KEY_STEPS: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 };

/** Resizes a panel by its edge, with the pointer or the arrow keys. `handlers` go on the handle. */
export function useEdgeDrag({ width, edge, cursor, onResize, onResizeEnd }: Options) {
  const [start, setStart] = useState<{ x: number; width: number } | null>(null);
  // Moving right widens a panel dragged by its right edge and narrows one dragged by its left.
  const direction = edge === 'right' ? 1 : -1;
  const resize = useEffectEvent(onResize);
  const end = useEffectEvent((dragged: number) => {
    setStart(null);
    onResizeEnd(dragged);
  });

  useEffect(() => {
    if (!start) return;
    const { style } = document.body;
    const former = { userSelect: style.userSelect, cursor: style.cursor };
    Object.assign(style, { userSelect: 'none', cursor });
    // Kept outside state, so that a release reports the last width, or the starting one if nothing
    // moved.
    let dragged = start.width;
    const stopListening = listen(window, {
      pointermove({ clientX }) {
        // Counted from the start, not from the last move: with a left edge, width 300 and x from
        // 500 to 480, it is 300 + -1 * -20 = 320.
        dragged = start.width + direction * (clientX - start.x);
        resize(dragged);
      },
      pointerup: () => end(dragged),
      pointercancel: () => end(dragged),
    });
    // Also runs when the panel goes away during a drag, so the page gets its cursor and text
    // selection back.
    return () => {
      stopListening();
      Object.assign(style, former);
    };
  }, [start, direction, cursor]);

  const handlers = {
    onPointerDown(event: ReactPointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      event.stopPropagation();
      event.currentTarget.setPointerCapture?.(event.pointerId);
      setStart({ x: event.clientX, width });
    },
    onKeyDown({ key }: { key: string }) {
      if (KEY_STEPS[key]) onResizeEnd(width + direction * KEY_STEPS[key]);
    },
  };
  return { isDragging: start !== null, handlers };
}
