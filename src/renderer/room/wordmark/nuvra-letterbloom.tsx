// The variable package of this face has another family name, which the canvas would pass over without a word.
import '@fontsource/playfair-display/latin-600.css';
import { useEffect, useRef } from 'react';
import { useLoadingTheme } from '../../kit/brand/use-loading-theme';
import { cn } from '../../lib/cn';
import { useOnView } from '../../lib/on-view';
import { animateGarden, type GardenAnimation } from './animate-garden';
import { EMBER, LINEN } from './shapes';

/** The word "Nuvra", out of which poppies grow: another garden at each mount. */
export function NuvraLetterbloom({ className }: { className?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const animation = useRef<GardenAnimation>(null);
  const isDark = useLoadingTheme();
  const isOnView = useOnView();

  useEffect(() => {
    const ctx = canvas.current?.getContext('2d');
    if (!ctx) return;
    animation.current = animateGarden(ctx.canvas, ctx);
    return animation.current.dispose;
  }, []);
  useEffect(() => animation.current?.setPalette(isDark ? EMBER : LINEN), [isDark]);
  useEffect(() => animation.current?.setOnView(isOnView), [isOnView]);

  return (
    <div aria-hidden className={cn('h-[clamp(200px,28vh,280px)] w-full overflow-hidden', className)}>
      <canvas ref={canvas} data-garden className="block size-full" />
    </div>
  );
}
