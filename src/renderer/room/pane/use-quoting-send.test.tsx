// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { setArdixContext, takeArdixContext } from '../../chat/ardix/ardix-context';
import { tileUseHandlers } from './tile';
import { useQuotingSend } from './use-quoting-send';

/**
 * Hoisted because the mock factory below reads it; each case sets `variant` before the hook is
 * rendered.
 */
const room = vi.hoisted(() => ({ roomId: 'r', variant: 'page' }));
vi.mock('../context/room-context', () => ({
  useRoomContext: () => room,
  useRoomValue: (select: (view: object) => unknown) => select(room),
}));
afterEach(cleanup);

test.each([
  ['a room’s composer takes it', 'page', true],
  ['a tile leaves it for the Ask screen', 'tile', false],
])('a text for Ardix: %s', (_, variant, isTaken) => {
  room.variant = variant;
  tileUseHandlers('r').onFocusCapture();
  // No composer is mounted, which the hook tolerates: it focuses through an optional call.
  const { result } = renderHook(() => useQuotingSend({ current: null }, true, () => true));
  act(() => setArdixContext({ kind: 'room', title: 'Agent message', snippet: 'All done.' }));
  // Both values must agree: a text that is taken shows a preview and has left the storage, while
  // one that is left alone shows none and can still be found there.
  expect([result.current.preview !== null, takeArdixContext() === null]).toEqual([isTaken, isTaken]);
});
