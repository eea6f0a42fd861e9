// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { formatTypingIndicator, formatTypingIndicatorAll } from './typing-indicator';
import { useCutOff } from './use-cut-off';
import { useTypingNotice } from './use-typing-notice';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('others hear of typing now and then, and once when it is over', () => {
  const told: string[] = [];
  const { result, rerender, unmount } = renderHook(
    (props: { agentId: string; connected: boolean }) =>
      useTypingNotice({
        ...props,
        onTyping: (agentId) => told.push(`${agentId} types`),
        onTypingStop: (agentId) => told.push(`${agentId} stops`),
      }),
    { initialProps: { agentId: 'a', connected: true } },
  );
  const type = (ms: number) => {
    for (let at = 0; at < ms; at += 100) {
      result.current.bump();
      vi.advanceTimersByTime(100);
    }
  };
  const heard = () => told.splice(0);

  type(3100);
  expect(heard()).toEqual(['a types', 'a types', 'a types']);
  vi.advanceTimersByTime(2000);
  result.current.stop();
  expect(heard()).toEqual(['a stops']);

  type(100);
  rerender({ agentId: 'b', connected: true });
  expect(heard()).toEqual(['a types', 'a stops']);
  type(100);
  rerender({ agentId: 'b', connected: false });
  type(100);
  expect(heard()).toEqual(['b types', 'b stops']);
  rerender({ agentId: 'b', connected: true });
  type(100);
  unmount();
  expect(heard()).toEqual(['b types', 'b stops']);
});

test('a lost connection is only told when it doesn’t come back at once', () => {
  const { result, rerender } = renderHook(useCutOff, { initialProps: false });
  const after = (connected: boolean, ms: number) => {
    rerender(connected);
    act(() => void vi.advanceTimersByTime(ms));
    return result.current;
  };
  const told = [after(false, 300), after(true, 5000), after(false, 900), after(false, 100)];
  expect(told).toEqual([false, false, false, true]);
  expect([after(true, 0), after(false, 900)]).toEqual([false, false]);
});

test('who is typing, in one line', () => {
  expect(formatTypingIndicator([' Ann ', ' ', 'Ben'], 'Bolt')).toBe('Ann and Ben are typing to Bolt…');
  expect(formatTypingIndicator(['Ann', 'Ben', 'Cid', 'Dan'], ' ')).toBe('Ann and 3 others are typing to the agent…');
  const all = (names: Record<string, string[]>) => {
    const typing = Object.entries(names).map(([agentId, typists]) => [
      agentId,
      typists.map((name) => ({ socketId: name, agentId, name })),
    ]);
    return formatTypingIndicatorAll(Object.fromEntries(typing), [{ id: 'a', label: 'Bolt' }]);
  };
  expect(all({})).toBe('');
  expect(all({ gone: ['Ann'] })).toBe('Ann is typing to agent…');
  expect(all({ a: ['Ann'], b: ['Ann'] })).toBe('Ann is typing…');
  expect(all({ a: ['Ann'], b: ['Ben', 'Cid'] })).toBe('Ann and 2 others are typing…');
});
