// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { NuvraLoading } from './nuvra-loading';

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory needs this function by
 * then.
 */
const hasGraphicsCard = vi.hoisted(() => vi.fn<() => boolean>());
vi.mock('../../lib/graphics-card', () => ({ hasGraphicsCard }));
// One that never reports its end.
vi.mock('./reveal/glass-icon-reveal', () => ({ GlassIconReveal: () => 'The reveal' }));

/**
 * Inside `act`, so that React applies the updates that the timers cause; the async form also lets
 * promises settle in between.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.clearAllMocks();
});

test('without a graphics card the start is done at once', async () => {
  hasGraphicsCard.mockReturnValue(false);
  const done = vi.fn();
  render(<NuvraLoading startup onComplete={done} />);
  await pass(0);
  expect(done).toHaveBeenCalled();
  screen.getByRole('img', { name: 'Nuvra' });
});

test('a reveal that hangs holds the start up for 2.5 s at most', async () => {
  hasGraphicsCard.mockReturnValue(true);
  const done = vi.fn();
  render(<NuvraLoading startup onComplete={done} />);
  await pass(2499);
  // The reveal comes through a dynamic import, which the fake clock doesn't drive, so it is
  // awaited separately.
  await act(() => vi.dynamicImportSettled());
  screen.getByText('The reveal');
  expect(done).not.toHaveBeenCalled();
  // 2499 + 1 reaches the deadline of 2500 ms.
  await pass(1);
  expect(done).toHaveBeenCalled();
});

test('a screen that loads at once asks for no graphics context', async () => {
  const { unmount } = render(<NuvraLoading />);
  // One millisecond short of the 150 ms delay after which the graphics card is asked for.
  await pass(149);
  unmount();
  await pass(1000);
  expect(hasGraphicsCard).not.toHaveBeenCalled();
});
