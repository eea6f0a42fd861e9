/**
 * One clock for everything that moves for as long as something waits: spinners, pulsing dots, the orb. Left to the
 * browser each of them forces 60 frames a second, which without a graphics card costs most of a core. They step
 * together, so that one frame serves all, and only while they can be seen.
 */
const TICK_MS = 1000 / 15;
/**
 * A frame of the page sorts all that is drawn into layers and redraws the one rectangle around all that has changed, and
 * pulsing dots stand all over the window. What moves this slowly takes every third tick, so that the page rests between.
 */
const SLOW_MS = 1500;
const SLOW_TICKS = 3;

interface Mover {
  step: (now: number) => void;
  isInView: boolean;
}

const movers = new Set<Mover>();
let ticks = 0;
let timer: ReturnType<typeof setInterval> | undefined;

function tick(): void {
  const now = performance.now();
  ticks++;
  for (const { step, isInView } of movers) if (isInView) step(now);
}

function runOrRest(): void {
  if (!document.hidden && [...movers].some(({ isInView }) => isInView)) {
    timer ??= setInterval(tick, TICK_MS);
  } else {
    clearInterval(timer);
    timer = undefined;
  }
}

export const prefersStillness = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Calls `step` at each tick while the element is in view, until the answer is called. */
export function stepInView(element: Element, step: Mover['step']): () => void {
  const mover = { step, isInView: false };
  const observer = new IntersectionObserver((entries) => {
    mover.isInView = entries.at(-1)!.isIntersecting;
    runOrRest();
  });
  observer.observe(element);
  document.addEventListener('visibilitychange', runOrRest);
  movers.add(mover);
  return () => {
    observer.disconnect();
    movers.delete(mover);
    runOrRest();
  };
}

/** As `stepInView`, at the ticks of what moves slowly. */
export const stepSlowlyInView = (element: Element, step: Mover['step']): (() => void) =>
  stepInView(element, (now) => ticks % SLOW_TICKS === 0 && step(now));

/** Pauses every endless CSS animation of the page as it starts, and moves it on by the clock instead. */
export function stepEndlessAnimations(): void {
  const stops = new Map<Animation, () => void>();
  /** An animation whose element or class is gone is idle; no event says so for a removed element. */
  const dropIfOver = (animation: Animation): boolean => {
    if (animation.playState !== 'idle') return false;
    stops.get(animation)?.();
    return stops.delete(animation);
  };
  const takeOver = ({ target }: AnimationEvent) => {
    for (const animation of stops.keys()) dropIfOver(animation);
    if (!(target instanceof Element)) return;
    for (const animation of target.getAnimations()) {
      const { iterations, duration } = animation.effect?.getTiming() ?? {};
      if (stops.has(animation) || iterations !== Number.POSITIVE_INFINITY) continue;
      const follow = Number(duration) > SLOW_MS ? stepSlowlyInView : stepInView;
      const start = performance.now() - Number(animation.currentTime);
      animation.pause();
      const step = (now: number) => {
        if (!dropIfOver(animation)) animation.currentTime = now - start;
      };
      stops.set(animation, follow(target, step));
    }
  };
  document.addEventListener('animationstart', takeOver, true);
}
