// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { RichPromptEditor } from './rich-prompt-editor';

test('“Undo” takes back what was put into a text from outside, but nothing that was sent', () => {
  const onChange = vi.fn();
  const editor = (value: string) => (
    <RichPromptEditor value={value} onChange={onChange} ariaLabel="Instructions" expanded minRows={1} maxRows={9} />
  );
  const { rerender } = render(editor('Sum up the week'));
  const undo = () => fireEvent.keyDown(screen.getByRole('textbox'), { key: 'z', ctrlKey: true });
  rerender(editor('Sum up the week\n\nUse the skill'));
  undo();
  expect(onChange.mock.lastCall).toEqual(['Sum up the week']);
  rerender(editor(''));
  undo();
  expect(onChange).toHaveBeenCalledOnce();
});
