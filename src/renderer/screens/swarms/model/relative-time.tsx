import { usePoll } from '../../../lib/on-view';
import { createStore, useStore } from '../../../lib/store';
import { formatMoment, relativeTime } from './swarm-formats';

const TICK_MS = 15_000;
const ticks = createStore(0);

/** Keeps a page's relative times moving, also while no answer changes anything. */
export function useTimeTicks(): void {
  usePoll(() => ticks.set(ticks.get() + 1), TICK_MS, null, { later: true });
}

/** It renders by itself when its words change, so that the card around it needn't. */
export function RelativeTime({ time, className }: { time: number | undefined; className?: string }) {
  const text = useStore(ticks, () => relativeTime(time));
  return (
    <span title={time ? formatMoment(time) : undefined} className={className}>
      {text}
    </span>
  );
}
