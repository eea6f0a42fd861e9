// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useAction } from './use-action';

afterEach(cleanup);

/**
 * Each request stays open until the test settles it by its index, so the length of `open` counts
 * the requests made.
 */
function slowRequest() {
  const open: { resolve: (answer: string) => void; reject: (error: Error) => void }[] = [];
  return { open, request: () => new Promise<string>((resolve, reject) => open.push({ resolve, reject })) };
}

test('two quick presses make one request, and its failure stays until the next try', async () => {
  const { open, request } = slowRequest();
  const { result } = renderHook(() => useAction());
  const { run } = result.current;
  // Both presses use the `run` of one render, so `pending` can't stop the second; the ref in
  // `useAction` has to.
  act(() => void Promise.all([run(request), run(request)]));
  expect(open).toHaveLength(1);
  await act(async () => open[0]!.reject(new Error('That name is taken.')));
  expect(result.current).toMatchObject({ pending: false, error: 'That name is taken.' });
  act(() => void run(request));
  expect(result.current).toMatchObject({ pending: true, error: '' });
});

test.each(['answer', 'failure'])('a late %s of another key changes nothing', async (outcome) => {
  const { open, request } = slowRequest();
  const onDone = vi.fn();
  const { result, rerender } = renderHook(({ key }) => useAction(key), { initialProps: { key: 'a' } });
  act(() => void result.current.run(request, onDone));
  rerender({ key: 'b' });
  expect(result.current.pending).toBe(false);
  // This run isn't refused though the first is still open, because the ref holds a turn of key
  // "a".
  act(() => void result.current.run(request, onDone));
  // The request of "a" ends while that of "b" is open, so `pending` must stay true and no error
  // may show.
  await act(async () => (outcome === 'answer' ? open[0]!.resolve('of a') : open[0]!.reject(new Error('of a'))));
  expect(result.current).toMatchObject({ pending: true, error: '' });
  await act(async () => open[1]!.resolve('of b'));
  // One call in all: the answer of "a" never reaches `onDone`, even when it succeeds.
  expect(onDone.mock.calls).toEqual([['of b']]);
});
