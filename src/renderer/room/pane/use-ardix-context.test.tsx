// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { setArdixContext, takeArdixContext } from '../../chat/ardix/ardix-context';
import type { PloveInputHandle } from '../composer/plove-input';
import { tileUseHandlers } from './tile';
import { useArdixContext } from './use-ardix-context';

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
  const askAbout = vi.fn();
  renderHook(() => useArdixContext({ current: { askAbout } as unknown as PloveInputHandle }, true));
  act(() => setArdixContext({ kind: 'room', title: 'Agent message', snippet: 'All done.' }));
  expect([askAbout.mock.calls.length === 1, takeArdixContext() === null]).toEqual([isTaken, isTaken]);
});
