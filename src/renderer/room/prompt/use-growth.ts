import { type RefObject, useEffect, useEffectEvent, useLayoutEffect } from 'react';

/** Lines of a prompt are this high, in pixels, whichever editor draws them. */
const LINE = 24;

interface Options {
  expanded: boolean;
  value: string;
  onGrow?: () => void;
}

/** Tells when the text of a single line needs more room. */
export function useGrowth(area: RefObject<HTMLElement | null>, { expanded, value, onGrow }: Options): void {
  const measure = useEffectEvent(() => {
    if (!expanded && value && area.current && area.current.scrollHeight > 1.5 * LINE) onGrow?.();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text may need another height
  useLayoutEffect(() => measure(), [expanded, value]);
  useEffect(() => {
    if (expanded || !area.current) return;
    const sizes = new ResizeObserver(() => measure());
    sizes.observe(area.current);
    return () => sizes.disconnect();
  }, [expanded, area]);
}

/** How high the text may be; beyond that it scrolls. */
export const textHeight = (expanded: boolean, minRows: number, maxRows: number) =>
  expanded ? { minHeight: minRows * LINE, maxHeight: maxRows * LINE } : { height: 32 };
