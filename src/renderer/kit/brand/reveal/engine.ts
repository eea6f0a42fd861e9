/*
 * Runs the animation loop of the reveal on a canvas of its own. In each frame `step` reads the
 * caller's latest inputs from `live`, advances the playback, and draws only if the time or the
 * outro has moved or something is dirty. No frame is requested until a logo is set and the wrapper
 * is in view. Disposal, which a lost WebGL context also causes, is final: later calls draw
 * nothing, and a new engine is needed.
 */
import type { LogoData } from './logo';
import { advance, FROM_START, type PlaybackInputs } from './playback';
import { createRenderer, type RevealRenderer } from './renderer';
import { endOf, frameAt } from './timeline';

export interface RevealInputs extends PlaybackInputs {
  onComplete?: () => void;
  allowSoftware?: boolean;
}

export interface RevealEngine {
  setLogo(logo: LogoData): void;
  replay(): void;
  /** Draws again, for inputs that have changed. */
  invalidate(): void;
  dispose(): void;
}

function draw(renderer: RevealRenderer, canvas: HTMLCanvasElement, inputs: RevealInputs, time: number, outro: number) {
  const { settings } = inputs;
  const { clientWidth, clientHeight } = canvas;
  // Capped at 2, since a ratio of 3 would mean 2.25 times as many pixels to draw.
  const ratio = Math.min(2, window.devicePixelRatio || 1);
  const width = Math.max(1, Math.round(clientWidth * ratio));
  const height = Math.max(1, Math.round(clientHeight * ratio));
  // Assigning a canvas its size clears it, even if the size is the same, so only a real change
  // gets through.
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
  // The shorter side holds at least 1.75 tiles: a wanted 180 in a view of 350 by 210 becomes 210 /
  // 1.75 = 120.
  const tile = Math.max(1, Math.min(settings.tileSize, Math.min(clientWidth, clientHeight) / 1.75));
  renderer.render(frameAt(Math.min(time, endOf(settings)), settings, outro), width, height, tile * ratio);
}

function tryRenderer(canvas: HTMLCanvasElement, allowSoftware?: boolean): RevealRenderer | null {
  try {
    return createRenderer(canvas, allowSoftware);
  } catch (error) {
    console.error('[reveal]', error);
    return null;
  }
}

/** Plays the reveal on a new canvas in `wrap`, only while that is in view. Null when there is nothing to draw with. */
export function startEngine(
  wrap: HTMLElement,
  live: { current: RevealInputs },
  onFailure: () => void,
): RevealEngine | null {
  const canvas = document.createElement('canvas');
  const renderer = tryRenderer(canvas, live.current.allowSoftware);
  if (!renderer) return null;
  canvas.className = 'absolute inset-0 size-full';
  canvas.ariaHidden = 'true';
  wrap.append(canvas);

  const reduced = window.matchMedia('(prefers-reduced-motion: reduce)');
  const disposed = new AbortController();
  let playback = FROM_START;
  let hasLogo = false;
  let isVisible = false;
  let isDirty = true;
  // Keeps `onComplete` to one call. Only `replay` clears it, so a restart for a new logo or a
  // changed motion preference doesn't call again.
  let isCompleted = false;
  let frame = 0;
  let lastFrameAt = 0;

  const step = (now: number) => {
    const inputs = live.current;
    const next = advance(playback, (now - lastFrameAt) / 1000, inputs, reduced.matches);
    if (isDirty || next.time !== playback.time || next.outro !== playback.outro) {
      draw(renderer, canvas, inputs, next.time, next.outro);
    }
    playback = next;
    lastFrameAt = now;
    isDirty = false;
    // Zero means that no loop runs; `invalidate` relies on this to start one and never a second.
    frame = next.playing ? requestAnimationFrame(step) : 0;
    if (!isCompleted && (reduced.matches || (!inputs.loop && next.time >= endOf(inputs.settings)))) {
      isCompleted = true;
      // Comes after `frame` is set, so that a callback that disposes the engine also cancels the
      // frame requested above.
      inputs.onComplete?.();
    }
  };

  const invalidate = () => {
    isDirty = true;
    if (frame || !hasLogo || !isVisible || disposed.signal.aborted) return;
    // It goes on where it stopped.
    lastFrameAt = performance.now();
    frame = requestAnimationFrame(step);
  };
  const pause = () => {
    cancelAnimationFrame(frame);
    frame = 0;
  };
  const restart = () => {
    playback = FROM_START;
    invalidate();
  };

  const views = new IntersectionObserver((entries) => {
    isVisible = entries.at(-1)!.isIntersecting;
    if (isVisible) invalidate();
    else pause();
  });
  const sizes = new ResizeObserver(invalidate);
  views.observe(wrap);
  sizes.observe(wrap);

  const dispose = () => {
    if (disposed.signal.aborted) return;
    disposed.abort();
    pause();
    views.disconnect();
    sizes.disconnect();
    renderer.dispose();
    canvas.remove();
  };
  const onContextLost = () => {
    dispose();
    onFailure();
  };
  reduced.addEventListener('change', restart, { signal: disposed.signal });
  canvas.addEventListener('webglcontextlost', onContextLost, { signal: disposed.signal });

  return {
    setLogo(logo) {
      if (disposed.signal.aborted) return;
      renderer.setLogo(logo);
      hasLogo = true;
      restart();
    },
    replay() {
      if (reduced.matches) return;
      isCompleted = false;
      restart();
    },
    invalidate,
    dispose,
  };
}
