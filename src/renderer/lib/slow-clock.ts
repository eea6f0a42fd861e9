/**
 * One clock for everything that moves for as long as something waits: spinners, pulsing dots, the orb. Left to the
 * browser each of them forces 60 frames a second, which without a graphics card costs most of a core. What steps equally
 * often steps together, so that one frame serves all, and only while it can be seen.
 */
const STEP_MS = 1000 / 15;
/**
 * A frame of the page sorts all that is drawn into layers and redraws the one rectangle around all that has changed, and
 * pulsing dots stand all over the window. What moves this slowly steps a third as often, so that the page rests between.
 */
const SLOW_MS = 1500;
const SLOW_STEP_MS = 3 * STEP_MS;

interface Mover {
  step: (now: number) => void;
  every: number;
  due: number;
  isInView: boolean;
}

const movers = new Set<Mover>();
let timer: ReturnType<typeof setTimeout> | undefined;

function tick(): void {
  const now = performance.now();
  for (const mover of movers) {
    if (!mover.isInView || mover.due > now) continue;
    mover.due = (Math.floor(now / mover.every) + 1) * mover.every;
    mover.step(now);
  }
  runOrRest();
}

function runOrRest(): void {
  clearTimeout(timer);
  if (document.hidden) return;
  let next = Number.POSITIVE_INFINITY;
  for (const { isInView, due } of movers) if (isInView) next = Math.min(next, due);
  if (next < Number.POSITIVE_INFINITY) timer = setTimeout(tick, Math.ceil(next - performance.now()));
}

export const prefersStillness = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;

/** Calls `step` again and again while the element is in view, until the answer is called. */
export function stepInView(element: Element, step: Mover['step'], every = STEP_MS): () => void {
  const mover: Mover = { step, every, due: 0, isInView: false };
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

/** As `stepInView`, together with what moves slowly. */
export const stepSlowlyInView = (element: Element, step: Mover['step']): (() => void) =>
  stepInView(element, step, SLOW_STEP_MS);

/** How long an animation stays as it is before it jumps, as a blinking cursor does; 0 for one that flows. */
function pauseOf({ effect }: Animation): number {
  const frames = effect instanceof KeyframeEffect ? effect.getKeyframes() : [];
  const jumps = frames.length > 1 && frames.every(({ easing }) => easing.startsWith('step'));
  return jumps ? Number(effect!.getTiming().duration) / (frames.length - 1) : 0;
}

/** Pauses every endless CSS animation of the page as it starts, and moves it on by the clock instead. */
export function stepEndlessAnimations(): void {
  const stops = new Map<Animation, () => void>();
  /**
   * An animation whose element or class is gone has no time; no event says so for a removed element. To ask for its state
   * would have the browser bring all styles up to date, once for each dot and step.
   */
  const dropIfOver = (animation: Animation): boolean => {
    if (animation.currentTime !== null) return false;
    stops.get(animation)?.();
    return stops.delete(animation);
  };
  const takeOver = ({ target }: AnimationEvent) => {
    for (const animation of stops.keys()) dropIfOver(animation);
    if (!(target instanceof Element)) return;
    for (const animation of target.getAnimations()) {
      const { iterations, duration } = animation.effect?.getTiming() ?? {};
      if (stops.has(animation) || iterations !== Number.POSITIVE_INFINITY) continue;
      const pause = pauseOf(animation);
      const isSlow = pause > SLOW_STEP_MS || Number(duration) > SLOW_MS;
      const start = performance.now() - Number(animation.currentTime);
      animation.pause();
      const step = (now: number) => {
        if (dropIfOver(animation)) return;
        const time = now - start;
        // Each change has the browser look at all styles again, also where nothing moves.
        const isSame = pause > 0 && Math.floor(time / pause) === Math.floor(Number(animation.currentTime) / pause);
        if (!isSame) animation.currentTime = time;
      };
      stops.set(animation, (isSlow ? stepSlowlyInView : stepInView)(target, step));
    }
  };
  document.addEventListener('animationstart', takeOver, true);
}
