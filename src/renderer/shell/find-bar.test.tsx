// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { FindResult } from '../../common/desktop';
import { installDesktop } from '../testing/desktop';

let answer: (result: FindResult) => void;
const find = {
  start: vi.fn(),
  stop: vi.fn(),
  onResult: (callback: typeof answer) => {
    answer = callback;
    return () => {};
  },
};
installDesktop({ find });
const { FindBar } = await import('./find-bar');

afterEach(cleanup);

test('searches while typing, steps both ways, and keeps the text but not the count', async () => {
  const user = userEvent.setup();
  const { rerender } = render(<FindBar open onClose={() => {}} />);
  const input = screen.getByLabelText<HTMLInputElement>('Find in page');
  await user.type(input, 'a{Enter}{Shift>}{Enter}{/Shift}');
  expect(find.start.mock.calls).toEqual([
    ['a', undefined],
    ['a', { forward: true, findNext: true }],
    ['a', { forward: false, findNext: true }],
  ]);
  act(() => answer({ active: 2, matches: 3 }));
  expect(screen.getByRole('status').textContent).toBe('2/3');
  act(() => answer({ active: 1, matches: 0 }));
  expect(screen.getByRole('status').textContent).toBe('0/0');

  find.stop.mockClear();
  rerender(<FindBar open={false} onClose={() => {}} />);
  expect(find.stop).toHaveBeenCalledOnce();
  rerender(<FindBar open onClose={() => {}} />);
  expect(screen.getByLabelText<HTMLInputElement>('Find in page').value).toBe('a');
  expect(screen.queryByRole('status')).toBeNull();

  find.stop.mockClear();
  await user.clear(screen.getByLabelText('Find in page'));
  expect(find.stop).toHaveBeenCalledOnce();
});
