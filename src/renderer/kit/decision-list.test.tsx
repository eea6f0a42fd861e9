// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DecisionButtons, DecisionList } from './decision-list';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

type Step = { waiting: string; own?: string; place?: string; after?: number };

/** Presses the first button after each step, and tells what that decided. */
function pressed(steps: Step[]): string[] {
  const presses: string[] = [];
  const view = ({ waiting, own = '', place }: Step) => (
    <DecisionList place={place} waiting={[...waiting]} decided={[...own]}>
      {[...waiting].map((id) => (
        <DecisionButtons key={id}>
          <button type="button" onClick={() => presses.push(id)}>
            {id}
          </button>
        </DecisionButtons>
      ))}
    </DecisionList>
  );
  const { rerender } = render(view({ waiting: '' }));
  return steps.map((step) => {
    act(() => void vi.advanceTimersByTime(step.after ?? 0));
    rerender(view(step));
    presses.length = 0;
    const [button] = screen.queryAllByRole('button');
    if (button) fireEvent.click(button);
    return presses.join();
  });
}

test('nor is a box ticked or a form sent there', () => {
  const done: string[] = [];
  const view = (waiting: string) => (
    <DecisionList waiting={[waiting]}>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          done.push('sent');
        }}
      >
        <DecisionButtons>
          <input type="checkbox" checked={false} onChange={() => done.push('ticked')} />
          <button type="submit">Commit</button>
        </DecisionButtons>
      </form>
    </DecisionList>
  );
  const press = () => {
    done.length = 0;
    for (const role of ['checkbox', 'button']) fireEvent.click(screen.getByRole(role));
    return done.join();
  };
  const { rerender } = render(view('a'));
  expect(press()).toBe('ticked,sent');
  rerender(view('b'));
  expect(press()).toBe('');
  act(() => void vi.advanceTimersByTime(1000));
  expect(press()).toBe('ticked,sent');
});

test.each<[string, Step[], string[]]>([
  ['what comes where nothing waited', [{ waiting: 'a' }], ['a']],
  ['what slides into the place of what another has decided', [{ waiting: 'ab' }, { waiting: 'b' }], ['a', '']],
  ['a card that a new one pushes up', [{ waiting: 'a' }, { waiting: 'ab' }], ['a', '']],
  [
    'the same once a hand has arrived',
    [{ waiting: 'ab' }, { waiting: 'b' }, { waiting: 'b', after: 990 }, { waiting: 'b', after: 10 }],
    ['a', '', '', 'b'],
  ],
  [
    'what comes soon after another’s decision',
    [{ waiting: 'a' }, { waiting: '' }, { waiting: 'b', after: 900 }, { waiting: 'b', after: 900 }],
    ['a', '', '', ''],
  ],
  [
    'what follows one’s own decisions',
    [{ waiting: 'abc' }, { waiting: 'abc', own: 'a' }, { waiting: 'bc', own: 'a' }, { waiting: 'c', own: 'ab' }],
    ['a', 'a', 'b', 'c'],
  ],
  [
    'the same where a decision is forgotten as soon as it is made',
    [{ waiting: 'ab' }, { waiting: 'ab', own: 'a' }, { waiting: 'b' }],
    ['a', 'a', 'b'],
  ],
  [
    'what follows another’s decision after one’s own was refused',
    [{ waiting: 'ab' }, { waiting: 'ab', own: 'a' }, { waiting: 'ab' }, { waiting: 'b' }],
    ['a', 'a', 'a', ''],
  ],
  [
    'what waits in a list that one has turned to',
    [
      { waiting: 'ab', place: 'one' },
      { waiting: 'b', place: 'one' },
      { waiting: 'c', place: 'two' },
    ],
    ['a', '', 'c'],
  ],
])('a press on %s', (_, steps, expected) => {
  expect(pressed(steps)).toEqual(expected);
});
