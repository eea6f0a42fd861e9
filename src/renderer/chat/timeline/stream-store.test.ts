// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  applyChatDelta,
  peekStreamContent,
  resetStreamContents,
  subscribeStreamContent,
  useStreamContent,
} from './stream-store';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  resetStreamContents(['a', 'b']);
  vi.runAllTimers();
  vi.useRealTimers();
});

test('whole texts replace, pieces continue, and what a delta leaves out stays', () => {
  expect(applyChatDelta('a', 'Let me', 'streaming', false, 'hm')).toMatchObject({ content: 'Let me', thinking: 'hm' });
  expect(applyChatDelta('a', ' see', undefined, true)).toEqual({
    content: 'Let me see',
    status: 'streaming',
    thinking: 'hm',
  });
  expect(applyChatDelta('a', 'Done.', 'done')).toMatchObject({ content: 'Done.', status: 'done', thinking: 'hm' });
  expect(peekStreamContent('a')?.status).toBe('done');
});

test('a thousand deltas a second are one notice in each frame, to that message alone', () => {
  const frames: (string | undefined)[] = [];
  const other = vi.fn();
  subscribeStreamContent('a', (entry) => frames.push(entry?.content));
  subscribeStreamContent('b', other);
  for (let ms = 0; ms < 1000; ms += 1) {
    applyChatDelta('a', 'x', 'streaming', true);
    vi.advanceTimersByTime(1);
  }
  expect(frames.length).toBeGreaterThan(55);
  expect(frames.length).toBeLessThanOrEqual(63);
  expect(peekStreamContent('a')?.content).toHaveLength(1000);
  vi.advanceTimersByTime(16);
  expect(frames.at(-1)).toHaveLength(1000);
  expect(other).not.toHaveBeenCalled();
});

test('a bubble shows the live text, and its own again once the room is closed', () => {
  applyChatDelta('b', 'of another room', 'streaming');
  const { result, rerender } = renderHook(({ id }) => useStreamContent(id, 'own', 'done', undefined), {
    initialProps: { id: 'a' },
  });
  const frame = () => act(() => vi.advanceTimersByTime(16));
  expect(result.current).toEqual({ content: 'own', status: 'done', thinking: undefined });
  applyChatDelta('a', '', 'streaming', false, 'hm');
  frame();
  expect(result.current).toEqual({ content: '', status: 'streaming', thinking: 'hm' });
  resetStreamContents(['a']);
  frame();
  expect(result.current.content).toBe('own');
  rerender({ id: 'b' });
  expect(result.current.content).toBe('of another room');
});
