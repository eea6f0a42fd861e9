// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useCopy } from './use-copy';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test.each([
  ['takes the text', () => Promise.resolve(), true],
  ['refuses', () => Promise.reject(new Error('Not allowed')), false],
])('a clipboard that %s', async (_, writeText, copied) => {
  // The time of the flash stands still, so a copied state can't run out before it is checked.
  vi.useFakeTimers();
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  const { result } = renderHook(() => useCopy());
  // The async `act` lets the clipboard's promise settle and the state it sets render.
  await act(async () => result.current[1]('text'));
  expect(result.current[0]).toBe(copied);
});
