// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { takeArdixContext } from '../../chat/ardix/ardix-context';
import { installDesktop } from '../../testing/desktop';
import type { PloveInputHandle } from '../composer/plove-input';
import { tileUseHandlers } from './tile';
import { useArdixContext } from './use-ardix-context';

/**
 * Mock factories run before the module's other code, so the object they share has to be hoisted
 * with them. Each case changes `variant` on this same object.
 */
const room = vi.hoisted(() => ({ roomId: 'r', variant: 'page' }));
vi.mock('../context/room-context', () => ({
  useRoomContext: () => room,
  useRoomValue: (select: (view: object) => unknown) => select(room),
}));
installDesktop();
/**
 * Imported only now, because static imports would be evaluated before `installDesktop()` has run.
 */
const { TabNavContext } = await import('../../api/tab-nav');
const { useAskArdix } = await import('../../chat/ardix/use-ask-ardix');
afterEach(cleanup);

test.each([
  ['a room’s composer takes it', 'page', true, null],
  ['a tile leaves it for the Ask screen', 'tile', true, '/ask'],
  ['and so does a composer in which the person may not write', 'page', false, '/ask'],
])('a text for Ardix: %s', (_, variant, mayWrite, opens) => {
  room.variant = variant;
  tileUseHandlers('r').onFocusCapture();
  const askAbout = () => mayWrite;
  const navigate = vi.fn();
  const { result } = renderHook(
    () => {
      // Only `askAbout` is stubbed, since the hook asks nothing else of the composer. Its answer
      // decides whether the text counts as taken.
      useArdixContext({ current: { askAbout } as unknown as PloveInputHandle }, true);
      return useAskArdix();
    },
    {
      wrapper: ({ children }) => (
        <TabNavContext value={{ pathname: '/room/r', navigate } as never}>{children}</TabNavContext>
      ),
    },
  );
  act(() => result.current({ kind: 'room', title: 'Agent message', snippet: 'All done.' }));
  // The first value is the path navigated to, or null; the second tells whether the text still
  // lies in the storage. Taken by the composer gives [null, false], left for the Ask screen gives
  // ['/ask', true].
  expect([navigate.mock.calls.flat()[0] ?? null, takeArdixContext() !== null]).toEqual([opens, opens !== null]);
});
