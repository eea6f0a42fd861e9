// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { RightOverlay } from './right-overlay';

const KEYS = { overlay: 'plove-right-overlay-width', dock: 'plove-right-dock-width' };

let onResized = () => {};
vi.stubGlobal(
  'ResizeObserver',
  class {
    constructor(listener: () => void) {
      onResized = listener;
    }
    observe() {}
    disconnect() {}
  },
);

afterEach(() => {
  cleanup();
  localStorage.clear();
});

function open(variant: keyof typeof KEYS, windowWidth: number, stored?: string) {
  window.innerWidth = windowWidth;
  if (stored !== undefined) localStorage.setItem(KEYS[variant], stored);
  const onClose = vi.fn();
  const { unmount } = render(
    <RightOverlay variant={variant} onClose={onClose}>
      {(width) => <output>{width}</output>}
    </RightOverlay>,
  );
  const width = () => Number(screen.getByRole('status').textContent);
  return { onClose, unmount, width, handle: screen.getByRole('separator') };
}

test.each([
  ['overlay', 1600, undefined, [480, 1152, 380]],
  ['overlay', 1200, '5000', [1104, 380, 864]],
  ['overlay', 300, '100', [320, 320]],
  ['dock', 1200, '5000', [624, 380, 504]],
  ['dock', 1000, 'wide', [400, 380, 380]],
] as const)(
  '%s in a window of %d px, stored %s: opens and double-clicks through %j',
  (variant, size, stored, widths) => {
    const { width, handle } = open(variant, size, stored);
    for (const expected of widths) {
      expect(width()).toBe(expected);
      fireEvent.doubleClick(handle);
    }
  },
);

test('a drag is stored at its end, and leaves the page as it was even when the panel goes meanwhile', () => {
  const { width, handle, unmount, onClose } = open('overlay', 1600);
  fireEvent.pointerDown(handle, { clientX: 1000 });
  fireEvent.pointerMove(window, { clientX: 900 });
  expect([width(), localStorage.getItem(KEYS.overlay)]).toEqual([580, null]);
  fireEvent.pointerUp(window);
  expect(localStorage.getItem(KEYS.overlay)).toBe('580');

  fireEvent.pointerDown(handle, { clientX: 900 });
  expect(document.body.style.cursor).toBe('ew-resize');
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(onClose).toHaveBeenCalledOnce();
  unmount();
  expect(document.body.style.cursor).toBe('');
});

test('the content is told how wide the panel really is, and keeps that in a hidden tab', () => {
  const { width } = open('dock', 860);
  for (const value of [594, 0]) {
    Object.defineProperty(screen.getByRole('complementary'), 'offsetWidth', { value, configurable: true });
    act(onResized);
    expect(width()).toBe(594);
  }
});
