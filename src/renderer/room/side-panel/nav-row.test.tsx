// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { createPortal } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { NavRow } from './nav-row';

test('a press on the row or a mark in it selects it once; one on its own buttons or its menu does not', () => {
  const onSelect = vi.fn();
  render(
    <NavRow label="Open" active={false} onSelect={onSelect}>
      <span title="2 new">2</span>
      <button type="button">Stop</button>
      {createPortal(<p>Remove it?</p>, document.body)}
    </NavRow>,
  );
  const pressed = [screen.getByLabelText('Open'), ...['2', 'Stop', 'Remove it?'].map((text) => screen.getByText(text))];
  const selections = pressed.map((element) => {
    onSelect.mockClear();
    fireEvent.click(element);
    return onSelect.mock.calls.length;
  });
  expect(selections).toEqual([1, 1, 0, 0]);
});
