// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef, useState } from 'react';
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
const { useOlderForSearch } = await import('../lib/use-older-for-search');
const { DocContent } = await import('../content/markdown/doc-content');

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

const arrivals: (() => void)[] = [];

/** A conversation of four pages, of which the last can't be loaded. */
function Chat() {
  const view = useRef<HTMLDivElement>(null);
  const [rows, setRows] = useState(['today']);
  const [isLoading, setLoading] = useState(false);
  const load = () => {
    setLoading(true);
    arrivals.push(() => {
      setLoading(false);
      if (arrivals.length < 4) setRows((rows) => ['before', ...rows]);
    });
  };
  useOlderForSearch(view, rows, isLoading, isLoading ? undefined : load);
  return <div ref={view}>{rows.length} rows</div>;
}

test('a chat that is searched loads what is older, and until then nobody reads "0/0"', async () => {
  Element.prototype.checkVisibility = () => true;
  render(
    <>
      <FindBar open onClose={() => {}} />
      <Chat />
    </>,
  );
  const user = userEvent.setup();
  expect(arrivals).toEqual([]);
  await user.type(screen.getByLabelText('Find in page'), 'x');
  for (const count of [1, 2, 3, 4]) {
    await waitFor(() => expect(arrivals).toHaveLength(count));
    act(() => answer({ active: 0, matches: 0 }));
    expect(screen.queryByRole('status')).toBeNull();
    find.start.mockClear();
    act(arrivals.at(-1)!);
  }
  screen.getByText('4 rows');
  // All that there is counts in the end.
  await waitFor(() => expect(find.start).toHaveBeenLastCalledWith('x', { isRecount: true }));
  act(() => answer({ active: 0, matches: 0 }));
  expect(screen.getByRole('status').textContent).toBe('0/0');
  expect(arrivals).toHaveLength(4);
});

test('a long doc is counted anew once all of it is drawn, and until then nobody reads "0/0"', async () => {
  const text = Array.from({ length: 400 }, (_, n) => `Line **${n}** of many`).join('\n\n');
  // Whether the last line was there to be counted.
  find.start.mockImplementation(() => screen.queryByText('399') !== null);
  render(
    <>
      <FindBar open onClose={() => {}} />
      <DocContent content={text} />
    </>,
  );
  fireEvent.change(screen.getByLabelText('Find in page'), { target: { value: '399' } });
  act(() => answer({ active: 0, matches: 0 }));
  expect([screen.queryByText('399'), screen.queryByRole('status')]).toEqual([null, null]);
  await waitFor(() => expect(find.start).toHaveLastReturnedWith(true));
  expect(find.start).toHaveBeenLastCalledWith('399', { isRecount: true });
});
