// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TabActiveProvider } from '../../lib/on-view';
import { AskArdixSelection } from './ask-ardix-selection';

const onPick = vi.fn();
const button = () => screen.queryByRole('button', { name: 'Ask Ardix about this' });

function select(text: string, { isEditable = false, isActive = true, top = 100, left = 100 } = {}) {
  Range.prototype.getBoundingClientRect = () => ({ top, left, width: 40, height: 20 }) as DOMRect;
  render(
    <TabActiveProvider active={isActive}>
      <p data-testid="text" contentEditable={isEditable} suppressContentEditableWarning>
        {text}
      </p>
      <AskArdixSelection orgId="o" onPick={onPick} />
    </TabActiveProvider>,
  );
  getSelection()!.selectAllChildren(screen.getByTestId('text'));
  fireEvent.pointerUp(document);
  act(() => void vi.runAllTimers());
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test.each([
  ['7 characters', ' abc\n  def ', {}, false],
  ['8 characters', 'abcd efg', {}, true],
  ['2000 characters', 'a'.repeat(2000), {}, true],
  ['2001 characters', 'a'.repeat(2001), {}, false],
  ['a text that is being written', 'abcd efg', { isEditable: true }, false],
  ['a text, with its tab hidden', 'abcd efg', { isActive: false }, false],
])('a selection of %s', (_, text, options, isOffered) => {
  select(text, options);
  expect(button() !== null).toBe(isOffered);
});

test('the button stays in the window, and hands over the text in one line', () => {
  select('Twelve\n  a seat', { top: 10, left: innerWidth - 40 });
  expect([button()!.style.top, button()!.style.left]).toEqual(['8px', `${innerWidth - 190}px`]);
  fireEvent.click(button()!);
  expect(onPick).toHaveBeenCalledWith({ kind: 'selection', title: 'Selected text', snippet: 'Twelve a seat' });
  expect([button(), getSelection()!.toString()]).toEqual([null, '']);
});

test.each([
  ['Escape', () => [fireEvent.keyDown, fireEvent.keyUp].map((fire) => fire(document.body, { key: 'Escape' }))],
  ['scrolling', () => fireEvent.scroll(screen.getByTestId('text'))],
  ['resizing', () => fireEvent.resize(window)],
])('%s hides it', (_, happen) => {
  select('abcd efg');
  happen();
  act(() => void vi.runAllTimers());
  expect(button()).toBe(null);
});
