// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Button } from './button';

afterEach(cleanup);

test('the second half of a double click counts only where the first one fell', () => {
  const pressed: string[] = [];
  const view = (ids: string[], busy = false, words = '') => (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        pressed.push('form');
      }}
    >
      <button type="button">Plain</button>
      <a href="#below">What lay below</a>
      {ids.map((id) => (
        <Button key={id} type="submit" busy={busy} onClick={() => pressed.push(id)}>
          {id}
          {words}
        </Button>
      ))}
    </form>
  );
  const { rerender } = render(view(['a', 'b']));
  const click = (name: string, detail: number) => fireEvent.click(screen.getByRole('button', { name }), { detail });
  const pressedBy = (act: () => void) => {
    pressed.length = 0;
    act();
    return pressed.filter((what) => what !== 'form').join() + (pressed.includes('form') ? ' sent' : '');
  };
  click('a', 1);
  expect(pressedBy(() => click('a', 2))).toBe('a sent');
  rerender(view(['b']));
  expect(pressedBy(() => click('b', 3))).toBe('');
  expect(pressedBy(() => click('b', 1))).toBe('b sent');
  click('Plain', 1);
  expect(pressedBy(() => click('b', 2))).toBe('');
  const follow = (detail: number) => fireEvent.click(screen.getByRole('link'), { detail });
  expect([follow(2), follow(1), follow(2)]).toEqual([false, true, true]);
  // By key, and by a script.
  expect(pressedBy(() => click('b', 0))).toBe('b sent');

  // It asks for something else by now.
  click('b', 1);
  rerender(view(['b'], false, ', really'));
  expect(pressedBy(() => click('b, really', 2))).toBe('');
  rerender(view(['b']));

  // What it was busy with doesn't happen a second time, however quickly that was done.
  click('b', 1);
  rerender(view(['b'], true));
  rerender(view(['b']));
  expect(pressedBy(() => click('b', 2))).toBe('');
});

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
