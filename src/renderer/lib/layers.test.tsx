// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { focusHome } from './keep-focus';
import { useLayer } from './layers';
import { TabActiveProvider } from './on-view';

afterEach(cleanup);

const pressEscape = (target: EventTarget = document.body, init: KeyboardEventInit = {}) =>
  fireEvent.keyDown(target as Element, { key: 'Escape', ...init });

/** A layer that is open from the start and counts how often it was closed. */
function Layer({ name, log, guard, children }: LayerProps) {
  const [open, setOpen] = useState(true);
  useLayer(
    open,
    () => {
      log.push(name);
      setOpen(false);
    },
    { guard },
  );
  return open ? children : null;
}
interface LayerProps {
  name: string;
  log: string[];
  guard?: () => boolean | Promise<boolean>;
  children?: React.ReactNode;
}

test('Escape closes one layer at a time, the innermost of the active tab first, and no one else hears it', () => {
  const log: string[] = [];
  const elsewhere = vi.fn();
  document.addEventListener('keydown', elsewhere);
  const tabs = (active: 'a' | 'b') => (
    <>
      <TabActiveProvider active={active === 'a'}>
        <Layer name="a dialog" log={log}>
          <Layer name="a menu" log={log} />
        </Layer>
      </TabActiveProvider>
      <TabActiveProvider active={active === 'b'}>
        <Layer name="b dialog" log={log} />
      </TabActiveProvider>
    </>
  );
  const view = render(tabs('a'));
  pressEscape();
  pressEscape(document.body, { repeat: true });
  expect(log).toEqual(['a menu']);
  view.rerender(tabs('b'));
  pressEscape();
  expect(elsewhere).not.toHaveBeenCalled();
  pressEscape();
  expect(log).toEqual(['a menu', 'b dialog']);
  expect(elsewhere).toHaveBeenCalledTimes(1);
  view.rerender(tabs('a'));
  pressEscape();
  expect(log).toEqual(['a menu', 'b dialog', 'a dialog']);
  document.removeEventListener('keydown', elsewhere);
});

test('terminals and input methods keep the key', () => {
  const log: string[] = [];
  render(
    <Layer name="panel" log={log}>
      <div className="xterm">
        <textarea data-testid="terminal" />
      </div>
      <input data-testid="field" />
    </Layer>,
  );
  pressEscape(screen.getByTestId('terminal'));
  pressEscape(screen.getByTestId('field'), { isComposing: true });
  expect(log).toEqual([]);
  pressEscape(screen.getByTestId('field'));
  expect(log).toEqual(['panel']);
});

test('a guarded layer goes only when the person agrees, and is asked once at a time', async () => {
  const log: string[] = [];
  let answer = (_: boolean) => {};
  const guard = vi.fn(
    () =>
      new Promise<boolean>((resolve) => {
        answer = resolve;
      }),
  );
  render(<Layer name="draft" log={log} guard={guard} />);
  pressEscape();
  pressEscape();
  expect(guard).toHaveBeenCalledTimes(1);
  await act(async () => answer(false));
  expect(log).toEqual([]);
  pressEscape();
  await act(async () => answer(true));
  expect(log).toEqual(['draft']);
});

function Page() {
  const [open, setOpen] = useState(false);
  useLayer(open, () => setOpen(false));
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      {/* biome-ignore lint/a11y/noAutofocus: this is what dialogs do */}
      {open && <input autoFocus />}
    </>
  );
}

test('the focus returns to where it was before the layer took it', async () => {
  render(<Page />);
  const button = screen.getByRole('button');
  button.focus();
  fireEvent.click(button);
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
  await act(async () => {
    pressEscape();
  });
  expect(document.activeElement).toBe(button);
});

function Asking({ step }: { step: 'ready' | 'busy' | 'asks' }) {
  useLayer(step === 'asks', () => {});
  return (
    <button type="button" disabled={step !== 'ready'}>
      Discard
    </button>
  );
}

test('a question that opens when its button is at work already gives the focus back to that', async () => {
  const view = render(<Asking step="ready" />);
  const button = screen.getByRole('button');
  button.focus();
  // The browser takes the focus from what is disabled, jsdom doesn't.
  button.blur();
  view.rerender(<Asking step="busy" />);
  await act(async () => {});
  view.rerender(<Asking step="asks" />);
  await act(async () => view.rerender(<Asking step="ready" />));
  expect(document.activeElement).toBe(button);
});

test('a button that has had nothing to do for long leaves the focus to the page when a layer closes', async () => {
  vi.useFakeTimers();
  const view = render(<Asking step="ready" />);
  const page = view.container.appendChild(document.createElement('main'));
  page.tabIndex = -1;
  focusHome.current = { current: page };
  screen.getByRole('button').focus();
  screen.getByRole('button').blur();
  for (const step of ['busy', 'asks', 'busy'] as const) {
    view.rerender(<Asking step={step} />);
    await act(() => vi.advanceTimersByTimeAsync(60_000));
  }
  expect(document.activeElement).toBe(page);
});
