// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { createElement, type ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { TabActiveProvider } from '../../../lib/on-view';
import { agent } from '../testing/swarm-records';
import { AT_REST, scrubbedTo, scrubberValue, startReplay } from './replay';
import { useReplay } from './use-replay';

/**
 * Ordered by `createdAt`, as the replay expects. The last two share a role, which gives r2 the
 * short flight: beats last 2100 + 1900 + 1000 = 5000 ms for the first two and 1100 + 1900 + 1000 =
 * 4000 ms for r2.
 */
const CAST = [agent('lead', 'orchestrator', 10), agent('r1', 'researcher', 20), agent('r2', 'researcher', 30)];
/**
 * Divides every phase length, so each phase ends exactly on a frame.
 */
const FRAME_MS = 50;

/** Every step up to `untilMs`, with its time. */
function play(asOf: number | null, untilMs: number) {
  const advance = startReplay(CAST, asOf);
  // Frame 0 passes 0 ms, which is enough to end the empty opening phase and start the first beat.
  // Frames without a step spread to nothing and are filtered out.
  return Array.from({ length: untilMs / FRAME_MS + 1 }, (_, frame) => ({
    at: frame * FRAME_MS,
    ...advance(frame && FRAME_MS),
  })).filter(({ change }) => change);
}

afterEach(() => vi.useRealTimers());

test('a replay introduces each agent, shows them all and starts over', () => {
  // Null is a real selection, of nobody, so the test is against undefined; it keeps the overview
  // at 14,000.
  const beats = play(null, 16_600).filter(({ select }) => select !== undefined);
  expect(beats.map(({ at, select, change }) => [at, select, change?.asOf, change?.flightMs, change?.reveal])).toEqual([
    [0, 'lead', 10, 2100, 0],
    [5000, 'r1', 20, 2100, 0],
    [10_000, 'r2', 30, 1100, 0],
    [14_000, null, null, 2600, 1],
    [16_600, 'lead', 10, 2100, 0],
  ]);
});

test('between two beats only the spawn changes anything', () => {
  const steps = play(null, 4950).slice(1);
  expect([steps[0]!.at, steps.at(-1)!.at]).toEqual([2150, 4000]);
  // The spawn starts at 2100 and lasts 1900 ms, so 3050 is its midpoint, where the easing gives
  // 0.5.
  expect(steps.find(({ at }) => at === 3050)!.change).toEqual({ reveal: 0.5 });
  expect(steps.at(-1)!.change).toEqual({ reveal: 1 });
});

test.each([
  [null, 'lead', 2100],
  [10, 'r1', 2100],
  [20, 'r2', 1100],
  [30, 'lead', 2100],
])('Play at the time %s goes on with %s', (asOf, select, flightMs) => {
  // Nobody joined after 30, so that case wraps round to the lead.
  expect(play(asOf, 0)).toMatchObject([{ select, change: { flightMs } }]);
});

test.each([
  [0, 10, 1],
  [1.4, 20, 2],
  [2.99, 30, 3],
  [3, null, 3],
])('the scrubber at %d shows the time %s and rests at %d', (value, asOf, rests) => {
  // 1.4 is floored to index 1, whose member joined at 20; with a full reveal it rests at 1 + 1 =
  // 2. Index 3 has no member, so the time is null and the scrubber stands at its maximum.
  const state = scrubbedTo(value, CAST);
  expect(state).toMatchObject({ asOf, playing: false, reveal: 1, revealingId: null });
  expect(scrubberValue(state, CAST)).toBe(rests);
});

test('it goes on through a poll, waits in a hidden tab and freezes on Pause', () => {
  vi.useFakeTimers();
  const onSelect = vi.fn();
  const tab = { active: true };
  // Reads `tab` on each render, so a change to it takes effect at the next rerender.
  const wrapper = ({ children }: { children: ReactNode }) => createElement(TabActiveProvider, { ...tab, children });
  const { result, rerender } = renderHook((cast) => useReplay(cast, onSelect), { initialProps: CAST, wrapper });
  const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms));

  act(() => result.current.toggle());
  pass(1000);
  // A new array with the same members, as a poll would bring.
  rerender([...CAST]);
  tab.active = false;
  rerender(CAST);
  pass(60_000);
  tab.active = true;
  rerender(CAST);
  pass(2000);
  act(() => result.current.toggle());
  pass(10_000);
  expect(onSelect.mock.calls).toEqual([['lead']]);
  // 3000 ms have counted, 900 of them in the 1900 ms spawn; eased, that is about 0.45, on top of
  // beat 0.
  expect(scrubberValue(result.current, CAST)).toBeCloseTo(0.45, 1);

  act(() => result.current.reset());
  expect(result.current).toMatchObject(AT_REST);
});
