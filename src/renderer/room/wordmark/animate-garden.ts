import { hasGraphicsCard } from '../../lib/graphics-card';
import { BOIL_MS, drawGarden, grownAt, updateLean } from './draw-garden';
import { buildGarden, type Garden } from './garden';
import type { Point } from './geometry';
import { LINEN, type Palette } from './shapes';

/** A stall doesn't make the animation jump. */
const MAX_STEP_MS = 64;
/** Between two frames that the processor has to draw. */
const SOFTWARE_PAUSE_MS = 33;
/** A grown garden sways for so long after the pointer last moved, and then rests. */
const AWAKE_MS = 6000;

export interface GardenAnimation {
  setPalette(palette: Palette): void;
  /** Whether the window is visible and the tab the active one. */
  setOnView(isOnView: boolean): void;
  dispose(): void;
}

/**
 * Grows a garden on the canvas, which sways while somebody is there to see it: a window that nobody uses gets no frames.
 * Where the processor has to draw it, the sway gets only the shiver's eight a second.
 */
export function animateGarden(canvas: HTMLCanvasElement, ctx: CanvasRenderingContext2D): GardenAnimation {
  const isStill = window.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false;
  const seed = Math.floor(1e9 * Math.random());
  let garden: Garden | null = null;
  let palette = LINEN;
  let isOnView = false;
  let isInView = false;
  /** In the window's coordinates. */
  let pointer: Point | null = null;
  let time = 0;
  let awakeUntil = 0;
  /** Cancels the frame that is to come. */
  let cancel: (() => void) | null = null;
  const gone = new AbortController();

  function draw(): void {
    if (!garden || !isOnView) return;
    ctx.clearRect(0, 0, canvas.clientWidth + 1, canvas.clientHeight + 1);
    drawGarden(ctx, garden, palette, isStill ? 'still' : time);
  }

  function step(dt: number, now: number): void {
    cancel = null;
    if (!garden) return;
    time += dt;
    const { left, top } = canvas.getBoundingClientRect();
    const isLeaning = updateLean(garden, pointer && { x: pointer.x - left, y: pointer.y - top }, dt);
    draw();
    const isActive = isLeaning || time < grownAt(garden);
    if (isActive) awakeUntil = time + AWAKE_MS;
    if (time >= awakeUntil) return;
    schedule(hasGraphicsCard() ? 0 : isActive ? SOFTWARE_PAUSE_MS : BOIL_MS, now);
  }

  /** The first frame after a rest has no `last`, and adds no time. */
  function schedule(pause: number, last?: number): void {
    const request = () => {
      const frame = requestAnimationFrame((now) => step(Math.min(pause + MAX_STEP_MS, now - (last ?? now)), now));
      cancel = () => cancelAnimationFrame(frame);
    };
    if (pause === 0) request();
    else {
      const timer = setTimeout(request, pause);
      cancel = () => clearTimeout(timer);
    }
  }

  function runOrRest(): void {
    if (isOnView && isInView && !isStill) {
      awakeUntil = time + AWAKE_MS;
      if (!cancel) schedule(0);
    } else {
      cancel?.();
      cancel = null;
    }
  }

  /** The clock goes on, so a grown garden is laid out anew without growing again. */
  function layOut(): void {
    const { clientWidth: width, clientHeight: height } = canvas;
    if (gone.signal.aborted || width === 0 || height === 0) return;
    const ratio = Math.min(3, window.devicePixelRatio || 1);
    canvas.width = Math.round(width * ratio);
    canvas.height = Math.round(height * ratio);
    ctx.scale(ratio, ratio);
    garden = buildGarden(ctx, width, height, seed);
    draw();
    runOrRest();
  }

  function point(at: Point | null): void {
    pointer = at;
    runOrRest();
  }

  const sizes = new ResizeObserver(layOut);
  sizes.observe(canvas);
  const views = new IntersectionObserver((entries) => {
    isInView = entries.at(-1)!.isIntersecting;
    runOrRest();
  });
  views.observe(canvas);
  const listening = { passive: true, signal: gone.signal };
  window.addEventListener('pointermove', ({ clientX, clientY }) => point({ x: clientX, y: clientY }), listening);
  document.documentElement.addEventListener('pointerleave', () => point(null), listening);
  // Until the face is there, the letters are measured and drawn in a fallback.
  document.fonts?.load('600 100px "Playfair Display"').then(layOut, () => {});

  return {
    setPalette(next) {
      palette = next;
      draw();
    },
    setOnView(next) {
      isOnView = next;
      draw();
      runOrRest();
    },
    dispose() {
      gone.abort();
      cancel?.();
      sizes.disconnect();
      views.disconnect();
    },
  };
}
