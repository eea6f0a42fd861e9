// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Button } from './button';

afterEach(cleanup);

test('a button that was pressed has the focus again after its work, unless that has gone elsewhere', () => {
  const view = (busy: boolean) => (
    <>
      <Button busy={busy}>Save</Button>
      <input />
    </>
  );
  const { rerender } = render(view(false));
  const button = screen.getByRole('button');
  const input = screen.getByRole('textbox');
  for (const meanwhile of [document.body, input]) {
    button.focus();
    fireEvent.click(button);
    rerender(view(true));
    // As browsers do with what they disable.
    button.blur();
    if (meanwhile === input) input.focus();
    rerender(view(false));
    expect(document.activeElement).toBe(meanwhile === input ? input : button);
  }
});
