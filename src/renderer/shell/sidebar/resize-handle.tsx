import { type PointerEvent, useRef } from 'react';
import { clampWidth, DEFAULT_WIDTH, MAX_WIDTH, MIN_WIDTH } from './sidebar-state';

interface Props {
  width: number;
  onResize: (width: number) => void;
}

const STEPS: Record<string, number> = { ArrowLeft: -10, ArrowRight: 10 };

/** The edge between the sidebar and the page: drag it, or press the arrow keys; a double-click puts it back. */
export function ResizeHandle({ width, onResize }: Props) {
  const drag = useRef<{ x: number; width: number } | null>(null);
  const end = () => {
    drag.current = null;
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize sidebar"
      aria-valuenow={width}
      aria-valuemin={MIN_WIDTH}
      aria-valuemax={MAX_WIDTH}
      tabIndex={0}
      onPointerDown={(event: PointerEvent) => {
        drag.current = { x: event.clientX, width };
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={(event) => {
        if (drag.current) onResize(clampWidth(drag.current.width + event.clientX - drag.current.x));
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onDoubleClick={() => onResize(DEFAULT_WIDTH)}
      onKeyDown={({ key }) => STEPS[key] && onResize(clampWidth(width + STEPS[key]))}
      className="desktop-no-drag group absolute inset-y-0 -right-2 z-1 flex w-2 cursor-col-resize justify-center outline-none"
    >
      <span className="h-full w-0.5 rounded-full transition-colors duration-(--time-hover) group-hover:bg-line-strong group-focus-visible:bg-focus" />
    </div>
  );
}
