// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { NoAnswer } from './no-answer';
import { createLoadFor, failureText, useAnswersFor, useResource } from './resource';

afterEach(cleanup);

/** Requests that are answered by hand, in any order. */
function slowServer() {
  const open: { key: string; answer: (text: string) => Promise<void>; fail: (text: string) => Promise<void> }[] = [];
  const ask = (key: string) =>
    new Promise<string>((resolve, reject) => {
      open.push({
        key,
        answer: (text) => act(async () => resolve(text)),
        fail: (text) => act(async () => reject(new Error(text))),
      });
    });
  return { open, ask };
}

test('data of another workspace are never shown under the new name, whenever they arrive', async () => {
  const { open, ask } = slowServer();
  const view = renderHook(({ org }) => useResource(org, ask), { initialProps: { org: 'a' } });
  await open[0]!.answer('rooms of a');
  expect(view.result.current.data).toBe('rooms of a');
  const updateA = view.result.current.update;

  view.rerender({ org: 'b' });
  expect(view.result.current).toMatchObject({ data: null, loading: true });
  act(() => updateA(() => 'changed by hand'));
  expect(view.result.current.data).toBe(null);

  view.rerender({ org: 'c' });
  await open[2]!.answer('rooms of c');
  await open[1]!.answer('rooms of b');
  expect(view.result.current.data).toBe('rooms of c');
});

test('a failed load keeps the last good data and says its sentence; a later good one takes it back', async () => {
  const { open, ask } = slowServer();
  const { result } = renderHook(() => useResource('a', ask));
  await open[0]!.answer('first');
  act(() => void result.current.reload());
  await open[1]!.fail('The server is restarting.');
  expect(result.current).toMatchObject({ data: 'first', error: 'The server is restarting.', loading: false });
  act(() => void result.current.reload());
  await open[2]!.answer('second');
  expect(result.current).toMatchObject({ data: 'second', error: '' });
});

test('what the server gave no answer to is loaded once it does, without a press', async () => {
  vi.useFakeTimers();
  const failures = [new NoAnswer(), Object.assign(new Error('Bad gateway'), { status: 502 })];
  const ask = vi.fn(async () => {
    const failure = failures.shift();
    if (failure) throw failure;
    return 'settings';
  });
  const { result } = renderHook(() => useResource('a', ask));
  await act(() => vi.advanceTimersByTimeAsync(100));
  expect(result.current).toMatchObject({ data: null, error: 'The server doesn’t answer.' });
  for (let seconds = 0; seconds < 20; seconds++) await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(result.current).toMatchObject({ data: 'settings', error: '' });
  expect(ask).toHaveBeenCalledTimes(3);
  vi.useRealTimers();
});

test('an older answer or failure never replaces a newer answer', async () => {
  const { open, ask } = slowServer();
  const loadFor = createLoadFor();
  const taken: string[] = [];
  const load = () =>
    loadFor(
      'a',
      () => ask('a'),
      (text) => taken.push(text),
    );
  const loads = [load(), load(), load()];
  await open[1]!.answer('second');
  await open[0]!.fail('too late to matter');
  await open[2]!.answer('third');
  await Promise.all(loads);
  expect(taken).toEqual(['second', 'third']);
});

test('what a button asked about one room is not told to the next one', async () => {
  const { open, ask } = slowServer();
  const view = renderHook(({ room }) => useAnswersFor(room), { initialProps: { room: 'a' } });
  const taken: string[] = [];
  const rename = view.result.current(
    () => ask('rename a'),
    (text) => taken.push(text),
  );
  const archive = view.result.current(
    () => ask('archive a'),
    (text) => taken.push(text),
  );
  await open[1]!.answer('archived');
  view.rerender({ room: 'b' });
  await open[0]!.fail('You can’t rename this room.');
  await Promise.all([rename, archive]);
  expect(taken).toEqual(['archived']);
});

test('a failure reads as a sentence, also one without an answer', () => {
  expect(failureText(new TypeError('Failed to fetch'), 'Failed to create team')).toBe(
    'The server couldn’t be reached.',
  );
  expect(failureText(new Error('That name is taken'), 'Failed to create team')).toBe('That name is taken');
  expect(failureText(null, 'Failed to create team')).toBe('Failed to create team');
  expect(failureText(new Error("Error invoking remote method 'app:bootstrap': Error: No space left."))).toBe(
    'No space left.',
  );
});

test('a poll from before an action never undoes it, and the first answer is never lost', async () => {
  const { open, ask } = slowServer();
  const { result } = renderHook(() => useResource('a', ask));
  act(() => result.current.seed('offline copy'));
  expect(result.current.data).toBe('offline copy');
  act(() => result.current.update((data) => `${data}, changed`));
  await open[0]!.answer('from before the change');
  expect(result.current.data).toBe('offline copy, changed');
  await open[1]!.answer('first');
  act(() => result.current.seed('late offline copy'));
  expect(result.current.data).toBe('first');

  act(() => void result.current.reload());
  act(() => result.current.update(() => 'renamed'));
  await open[2]!.answer('first');
  expect(result.current.data).toBe('renamed');
  expect(open).toHaveLength(3);
});
