// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PromptInput } from './prompt-input';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const IDLE = {};
const done: string[] = [];
const RUNS = { loading: true, onStop: () => done.push('stopped') };
const STOPS = { ...RUNS, stopping: true };

test.each<[string, object[], string]>([
  ['at rest', [IDLE], 'sent'],
  ['the next text, once the last one has left', [IDLE, { stopping: true }, IDLE], 'sent'],
  ['a run that somebody has just started', [IDLE, RUNS], ''],
  ['a run that has just ended by itself', [RUNS, IDLE], ''],
  ['one that has just been stopped', [RUNS, STOPS, IDLE], ''],
])('a press meets what one has read: %s', (_, steps, expected) => {
  done.length = 0;
  const view = (step: object) => <PromptInput value="Then delete" onSubmit={() => done.push('sent')} {...step} />;
  const { rerender } = render(view(steps[0]!));
  for (const step of steps.slice(1)) rerender(view(step));
  const button = () => screen.getByRole<HTMLButtonElement>('button', { name: /^(Send|Stop)/ });
  fireEvent.click(button());
  expect([done.join(), button().ariaBusy]).toEqual([expected, expected ? null : 'true']);

  act(() => void vi.advanceTimersByTime(1000));
  done.length = 0;
  fireEvent.click(button());
  expect([done.join(), button().ariaBusy]).toEqual([steps.at(-1) === RUNS ? 'stopped' : 'sent', null]);
});

test('Enter sends what was written for a run’s end at once', () => {
  const send = vi.fn();
  const view = (loading: boolean) => (
    <PromptInput value="Go on" onSubmit={send} onStop={() => {}} loading={loading} aria-label="Prompt" />
  );
  const { rerender } = render(view(true));
  rerender(view(false));
  fireEvent.keyDown(screen.getByLabelText('Prompt'), { key: 'Enter' });
  expect(send).toHaveBeenCalledOnce();
});
