// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const { useFullscreen } = await import('./full-screen');
const { formatWhen, inviteUrl } = await import('./invite-link');
const { targetsLabel } = await import('./targets-label');

afterEach(cleanup);

test('with the prefixed calls alone an element still fills the screen, and gives it back', async () => {
  const page = document as Document & { webkitFullscreenElement?: Element | null; webkitExitFullscreen?: () => void };
  const set = (element: Element | null) => {
    page.webkitFullscreenElement = element;
    page.dispatchEvent(new Event('webkitfullscreenchange'));
  };
  page.webkitExitFullscreen = () => set(null);
  const pane = document.createElement('div');
  for (const element of [document.documentElement, pane]) {
    Object.assign(element, { webkitRequestFullscreen: () => set(element) });
  }
  const { result } = renderHook(() => useFullscreen({ current: pane }));
  expect(result.current).toMatchObject({ active: false, supported: true });
  await act(() => result.current.toggle());
  expect(result.current.active).toBe(true);
  await act(() => result.current.toggle());
  expect(result.current.active).toBe(false);
});

test('a refused full screen changes nothing', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const pane = document.createElement('div');
  pane.requestFullscreen = () => Promise.reject(new Error('Not now'));
  document.documentElement.requestFullscreen = pane.requestFullscreen;
  const { result } = renderHook(() => useFullscreen({ current: pane }));
  await act(() => result.current.toggle());
  expect(result.current.active).toBe(false);
  expect(log).toHaveBeenCalledOnce();
});

test('words for links and for those whom a review request is for', () => {
  expect(inviteUrl('c0de')).toBe('http://127.0.0.1:1/invite/c0de');
  expect(formatWhen(Number.NaN)).toBe('');
  const targets = ['everyone' as const, ['a'], [], ['a', 'b']];
  expect(targets.map((each) => targetsLabel({ targets: each }))).toEqual([
    'everyone',
    '1 member',
    '0 members',
    '2 members',
  ]);
});
